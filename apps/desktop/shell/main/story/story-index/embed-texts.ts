import { classifyGenerationFailure } from "@tessary/model-protocols";
import type { ResolvedModel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import type { VectorKind } from "../../ground/database/entry-ids";
import { ENTRY_VECTORS } from "../../ground/database/tables/story-entries";
import type { Logger } from "../../ground/logging/process-logger";
import type { Embed, EmbeddingCalls } from "./embedding-calls";
import { getCurrentVecDim } from "./vector-table";

/** A provider out of reach takes up to a minute for each answer that it does not give. */
const SILENCES_BEFORE_REST = 3;
/** Meanwhile everything is stored for the search by words. */
const REST_MS = 60_000;

export interface VectorText {
  kind: VectorKind;
  text: string;
}

export interface EmbeddedTexts {
  modelId: string;
  /** One for each text, in their order. */
  vectors: number[][];
}

/** What the log says when entries are stored without vectors. */
export interface EmbeddingWarnings {
  otherModel: string;
  refusedVector: (kind: VectorKind) => string;
  failedCall: string;
}

export interface TextsToEmbed {
  /** Missing for what all projects share. */
  projectId?: string;
  texts: readonly VectorText[];
  calls: EmbeddingCalls;
  warnings: EmbeddingWarnings;
  /** Names the entry in the log. */
  logFields: Record<string, unknown>;
  resolveModel: () => ResolvedModel | undefined;
  /** The project's vectors are all being renewed, so it does not matter which model the stored ones are from. */
  mayChangeModel?: boolean;
}

export interface EmbedTextsNeeds {
  database: Pick<StoryDatabase, "getDb" | "isSqliteVecAvailable">;
  embed: Embed;
  /** Told of each text that the provider did not answer, so that somebody comes back to what is left. */
  noteSilence(): void;
  log: Logger;
}

/** Where the vectors go. */
export interface VectorStore {
  table: string;
  /** The model of those that are stored, or null when there are none. */
  prevailingModel(db: Database, projectId?: string): string | null;
}

const STORY_VECTORS: VectorStore = {
  table: ENTRY_VECTORS.name,
  prevailingModel: (db, projectId = "") =>
    db
      .prepare<[string], string>("SELECT model FROM tessary_entry WHERE project_id = ? AND model IS NOT NULL LIMIT 1")
      .pluck()
      .get(projectId) ?? null,
};

/**
 * Vectors for all the texts, or nothing: an entry with half of its vectors would pass for complete. Never fails, since
 * entries are found by their words as well; what is missing here is tried again later.
 */
export function createTextEmbedding(
  { database, embed, noteSilence, log }: EmbedTextsNeeds,
  store: VectorStore = STORY_VECTORS,
) {
  /** Of the model asked last: an author whose provider is out of reach chooses another one, which may well answer. */
  let silence = { model: "", times: 0, lastAt: 0 };
  const isResting = (model: string) =>
    silence.model === model && silence.times >= SILENCES_BEFORE_REST && Date.now() - silence.lastAt < REST_MS;

  return async (wanted: TextsToEmbed): Promise<EmbeddedTexts | undefined> => {
    const { projectId, texts, calls, warnings, logFields, resolveModel, mayChangeModel } = wanted;
    const db = database.getDb();
    if (!database.isSqliteVecAvailable() || texts.some(({ text }) => text.trim() === "")) return undefined;
    const model = resolveModel();
    if (!model) return undefined;
    const askedModel = `${model.baseUrl} ${model.modelId}`;
    if (isResting(askedModel)) return undefined;

    const prevailingModel = mayChangeModel ? null : store.prevailingModel(db, projectId);
    if (shouldSkipForModelMismatch(prevailingModel, model.modelId)) {
      log.warn({ ...logFields, prevailingModel, resolvedModel: model.modelId }, warnings.otherModel);
      return undefined;
    }

    const vectors: number[][] = [];
    for (let start = 0; start < texts.length; start += calls.textsPerCall) {
      const slice = texts.slice(start, start + calls.textsPerCall);
      let reply: number[][];
      try {
        reply = await embed(
          model,
          slice.map(({ text }) => text),
          calls,
        );
        silence.times = 0;
      } catch (err) {
        if (["timeout", "network"].includes(classifyGenerationFailure(err).kind)) {
          const times = silence.model === askedModel ? silence.times + 1 : 1;
          silence = { model: askedModel, times, lastAt: Date.now() };
          noteSilence();
        }
        log.warn({ ...logFields, err }, warnings.failedCall);
        return undefined;
      }
      // Read anew each time: the table may have been made for another model during the call.
      const expected = getCurrentVecDim(db, store.table);
      const refused = slice.find((_, at) => reply[at]?.length !== expected);
      if (refused || reply.length !== slice.length) {
        const got = calls.textsPerCall > 1 ? reply.length : (reply[0]?.length ?? 0);
        const kind = refused?.kind ?? "body";
        log.warn({ ...logFields, expected, got, model: model.modelId }, warnings.refusedVector(kind));
        return undefined;
      }
      vectors.push(...reply);
    }
    return { modelId: model.modelId, vectors };
  };
}

/** Vectors of two models cannot be compared, so a project keeps to one until all its entries are embedded again. */
function shouldSkipForModelMismatch(prevailingModel: string | null, resolvedModelId: string): boolean {
  return prevailingModel !== null && prevailingModel !== resolvedModelId;
}
