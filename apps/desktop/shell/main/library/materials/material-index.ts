/*
 * Cuts the derived text of one registered material into passages, has them embedded where a model
 * is at hand, and writes them into the passage index of the lane's project or of the craft
 * library. A run first compares the fresh cut with the record and the index, so that an unchanged
 * material with its vectors in place asks for no new ones. Otherwise the passages are written
 * first, in portions, and the record with its spans last. Between the heavy steps the run gives
 * way to other work, so the record may change or vanish meanwhile, and it is read again just
 * before the final write.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import {
  MATERIAL_CHUNK_STRATEGIES,
  type Material,
  type MaterialChunkSpan,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createTextEmbedding, type EmbeddedTexts, type EmbeddingWarnings } from "../../story/story-index/embed-texts";
import type { Embed, EmbeddingCalls, ReindexOptions } from "../../story/story-index/embedding-calls";
import { inPortions } from "../../story/story-index/in-portions";
import { CRAFT_VECTOR_STORE } from "../craft/cards/claim-vectors";
import { sizeOfSource } from "./ingestion/locate-source";
import type { Lane } from "./lane";
import { readDerivedBytes, relInMaterialsOfSourcePath } from "./lanes";
import { indexedRow, type MaterialStore, type RegisteredSource } from "./material-store";
import { type PassageToStore, passageIndexOf } from "./passage-index";
import { type MaterialPassages, type MaterialToCut, materialPassagesJob } from "./passage-text-job";

export interface MaterialReindex {
  outcome:
    | "unregistered"
    /** Its lane, its place there or the source itself is out of reach. */
    | "unresolvable"
    /** The source was gone, and now the record is. */
    | "orphan"
    | "no-strategy"
    | "missing-derived"
    | "hash-skip"
    /** It was registered anew meanwhile, and waits for its next turn. */
    | "outdated"
    | "written";
  /**
   * Zero for all outcomes but "hash-skip" and "written", which give the number of passages that
   * were cut. A text without passages makes that zero too.
   */
  chunkCount: number;
}

export interface MaterialIndexNeeds {
  database: StoryDatabase;
  store: MaterialStore;
  textThreads: Pick<TextThreads, "answers">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  embed: Embed;
  log: Logger;
}

/** Read in a few milliseconds. */
const TEXTS_TOGETHER = 500;

export const MATERIAL_EMBED_BATCH_SIZE = 32;
const MATERIAL_EMBEDDING: EmbeddingCalls = {
  taskType: "material-embed",
  timeoutMs: 60_000,
  textsPerCall: MATERIAL_EMBED_BATCH_SIZE,
};

/**
 * None of these ends the run. Without vectors the passages are still stored, or left as they are
 * when their words are the same, and the material can be found by its words.
 */
const WARNINGS: EmbeddingWarnings = {
  otherModel: "material reindex: model mismatch (prevailing vs resolved) - FTS-only; run rebuild to migrate",
  refusedVector: () => "material reindex: embedding count/dim mismatch - FTS-only",
  failedCall: "material reindex: embed failed - FTS-only",
};

const nothingDone = (outcome: MaterialReindex["outcome"]): MaterialReindex => ({ outcome, chunkCount: 0 });

/** Makes a material searchable, passage by passage. To be called for one material of a lane at a time. */
export function createMaterialIndex(needs: MaterialIndexNeeds) {
  const { database, store, textThreads, resolveEmbeddingModel, embed, log } = needs;
  // The next start, or the next opening of the project, comes back to what has no vectors.
  const embedding = { database, embed, noteSilence: () => undefined, log };
  const embedForStory = createTextEmbedding(embedding);
  const embedForCraft = createTextEmbedding(embedding, CRAFT_VECTOR_STORE);

  const cutIntoPassages = async (material: MaterialToCut): Promise<MaterialPassages> => {
    let found: MaterialPassages | undefined;
    // The answer comes in parts. The first one is kept whole, with its hash and its division into
    // chapters; of the later ones just the passages are added, in the order in which they arrive.
    for await (const part of textThreads.answers(materialPassagesJob, material)) {
      if (found) found.passages.push(...part.passages);
      else found = part;
    }
    if (!found) throw new Error("material reindex: the text came back without an answer");
    return found;
  };

  /** After a crash the passages are a mixture, or the record does not know them yet. */
  const isWhole = ({ projectId }: Lane, { materialId }: RegisteredSource, passageCount: number): boolean =>
    store.countPassages(materialId) === passageCount &&
    passageIndexOf(projectId).listIds(database.getDb(), materialId).length === passageCount;

  // Counts the passages that have a vector for this hash and this model. With 2 of 3 embedded the
  // answer is false, and the run goes on to ask for vectors.
  const hasVectors = (
    { projectId }: Lane,
    { materialId }: RegisteredSource,
    { passages, hash }: MaterialPassages,
    model: ResolvedModel | undefined,
  ): boolean =>
    passageIndexOf(projectId).countEmbedded(database.getDb(), materialId, hash, model?.modelId) === passages.length;

  const hasSameWords = async (
    { projectId }: Lane,
    { materialId }: RegisteredSource,
    { passages }: MaterialPassages,
  ): Promise<boolean> => {
    const index = passageIndexOf(projectId);
    const findText = index.findWaitingText(database.getDb());
    for (const [at, passage] of passages.entries()) {
      if (findText(index.idOf(materialId, passage)) !== passage.text) return false;
      // Gives way after the passages at 499, 999 and so on, so that comparing a long text does not
      // block the main process.
      if (at % TEXTS_TOGETHER === TEXTS_TOGETHER - 1) await nextTurn();
    }
    return true;
  };

  /** The author may have renamed the material since. Its text needs no new vectors for that. */
  const keepName = async (
    { projectId }: Lane,
    material: RegisteredSource,
    { passages }: MaterialPassages,
  ): Promise<void> => {
    const index = passageIndexOf(projectId);
    // The last one is renamed last, also when a crash comes in between.
    const last = passages.at(-1);
    // Looks at one passage for the whole material. That holds as long as the portions are written
    // in the order of the passages. Without passages there is nothing to rename.
    if (!last || index.isNamedAfter(database.getDb(), material, last)) return;
    await inPortions(database, passages, (db, portion) => index.rename(db, material, portion));
  };

  /** The record follows last: until then a reindex after a crash begins anew. */
  const replacePassages = async (
    { projectId }: Lane,
    material: RegisteredSource,
    { passages, hash }: MaterialPassages,
    embedded?: EmbeddedTexts,
  ): Promise<void> => {
    const { materialId } = material;
    const index = passageIndexOf(projectId);
    const withVectors = database.isSqliteVecAvailable();
    // The id comes from the material and the place of the passage, so a changed passage keeps its
    // id and is written over. If a text shrinks from three chapters with one passage each to two,
    // the id of the third is the one that is gone.
    const wanted = new Set(passages.map((passage) => index.idOf(materialId, passage)));
    const gone = index.listIds(database.getDb(), materialId).filter((id) => !wanted.has(id));
    const changes = [
      ...gone,
      ...passages.map((passage, at): PassageToStore => {
        // A passage without a vector gets no model id either, or it would count as embedded.
        const vector = embedded?.vectors[at];
        return { passage, hash, embedded: embedded && vector && { vector, modelId: embedded.modelId } };
      }),
    ];
    await nextTurn();
    // The record is looked up again in each portion. A deletion takes the record away first and
    // lists the passages after that, so it finds what earlier portions wrote, and later portions
    // write nothing more.
    await inPortions(database, changes, (db, portion) => {
      // The author may delete it at any time.
      if (!store.isRegistered(materialId)) return;
      // One portion can hold both kinds of change where the removals end and the passages begin: a
      // string is an id to remove, an object a passage to store.
      const removed = portion.flatMap((change) => (typeof change === "string" ? [change] : []));
      index.remove(db, removed, withVectors);
      const written = portion.flatMap((change) => (typeof change === "string" ? [] : [change]));
      index.store(db, material, written, withVectors);
    });
  };

  /** The record with its text, or why there is nothing to index. */
  const readMaterial = async (
    lane: Lane,
    materialId: string,
  ): Promise<MaterialReindex | { material: RegisteredSource; bytes: Buffer }> => {
    const material = store.getRegisteredSource(materialId);
    if (!material) return nothingDone("unregistered");
    const { kind, provenance } = material;
    const relPath = relInMaterialsOfSourcePath(material);
    if (relPath === undefined) {
      log.warn({ materialId, sourcePath: provenance.sourcePath }, "material reindex: malformed source_path - skipping");
      return nothingDone("unresolvable");
    }
    const size = sizeOfSource(lane, relPath);
    // A number means that the source is there. For "missing" the record is set aside, from where
    // it can be brought back; any other reason leaves it as it is.
    if (typeof size === "object") {
      if (size.reason === "missing") {
        await store.setMissingAside(materialId);
        return nothingDone("orphan");
      }
      log.warn({ materialId, err: size.error }, "material reindex: source out of reach - skipping");
      return nothingDone("unresolvable");
    }
    // Asks for an own property, so that a kind named like something inherited, such as "toString",
    // does not pass for a strategy.
    if (!Object.hasOwn(MATERIAL_CHUNK_STRATEGIES, kind)) {
      log.warn(
        { materialId, kind },
        "material reindex: no chunk strategy for kind (V1 only prose) - skipping honestly",
      );
      return nothingDone("no-strategy");
    }
    const bytes = await readDerivedBytes(lane, relPath);
    if (bytes === undefined) {
      log.warn({ materialId }, "material reindex: derived .md missing - skip (register/backfill will regenerate)");
      return nothingDone("missing-derived");
    }
    return { material, bytes };
  };

  return async function runReindexMaterial(
    lane: Lane,
    materialId: string,
    { force = false, resolveModel = resolveEmbeddingModel }: ReindexOptions = {},
  ): Promise<MaterialReindex> {
    const read = await readMaterial(lane, materialId);
    if ("outcome" in read) return read;
    const { material, bytes } = read;

    const found = await cutIntoPassages({ materialId, kind: material.kind, bytes });
    const { passages } = found;
    const chunkCount = passages.length;
    const refreshed = refreshedRecord(material, found);
    const hasConverged = isDeepStrictEqual(comparable(refreshed), comparable(material));
    // A forced run skips neither here nor after the embedding, even if nothing has changed.
    const maySkip = !force && hasConverged && isWhole(lane, material, chunkCount);
    await nextTurn();
    if (maySkip && hasVectors(lane, material, found, resolveModel())) {
      await keepName(lane, material, found);
      return { outcome: "hash-skip", chunkCount };
    }
    await nextTurn();

    const { projectId } = lane;
    // A lane without a project belongs to the craft library, which has its own vector store.
    const embedTexts = projectId === null ? embedForCraft : embedForStory;
    const embedded =
      chunkCount === 0
        ? undefined
        : await embedTexts({
            projectId: projectId ?? undefined,
            texts: passages.map(({ text }) => ({ kind: "chunk", text })),
            calls: MATERIAL_EMBEDDING,
            warnings: WARNINGS,
            logFields: { materialId },
            resolveModel,
            mayChangeModel: force,
          });
    // The second way out, for when no vectors came. If the index has the same words already,
    // writing them again would gain nothing. For an empty text the comparison has nothing to do
    // and answers true.
    if (maySkip && !embedded && (await hasSameWords(lane, material, found))) {
      await keepName(lane, material, found);
      return { outcome: "hash-skip", chunkCount };
    }
    await nextTurn();
    await replacePassages(lane, material, found, embedded);
    await nextTurn();
    // The record keeps the places of the passages without their labels and texts.
    const chunkSpans = passages.map(({ label: _label, text: _text, ...span }): MaterialChunkSpan => span);
    const row = indexedRow({ ...refreshed, materialId, chunkSpans });
    await nextTurn();
    // From here to the write nothing is awaited, so the record cannot change in between.
    const present = store.getRegisteredSource(materialId);
    if (!present) return nothingDone("unregistered");
    if (!isSameText(present, material)) return nothingDone("outdated");
    const isStored = store.storeIndexed(row);
    return isStored ? { outcome: "written", chunkCount } : nothingDone("unregistered");
  };
}

type Refreshed = Pick<Material, "chapters" | "quality" | "status">;

/** A text that shows no chapters says nothing against those that are known. */
function refreshedRecord({ chapters, quality, status }: RegisteredSource, { divided }: MaterialPassages): Refreshed {
  // Status stays as well: without a division a failed material is not turned into a ready one.
  if (!divided) return { chapters, quality, status };
  const chapterDetection = { ...quality.chapterDetection, ...divided.detection };
  return { chapters: divided.chapters, quality: { ...quality, chapterDetection }, status: "ready" };
}

/**
 * The name is left out on purpose of this comparison: a rename during the run does not make its
 * result outdated.
 */
const isSameText = (one: RegisteredSource, other: RegisteredSource): boolean =>
  one.contentHash === other.contentHash && isDeepStrictEqual(one.chapters, other.chapters);

/**
 * Other values in quality do not count as a change, so a difference there alone does not cause a
 * new write.
 */
const comparable = ({ chapters, status, quality: { chapterDetection } }: Refreshed) => ({
  chapters,
  status,
  method: chapterDetection.method,
  confidence: chapterDetection.confidence,
});
