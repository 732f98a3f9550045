/*
 * Gathers the index status from the entry tables: counts, entries waiting for vectors, and the
 * models that the stored vectors came from. The craft part is read on each call, the story part
 * just for a given project. Each read catches its own failure, logs it and yields an empty value,
 * so one broken query leaves the other figures intact. The configured model is resolved first,
 * because the verdict on degradation for both parts compares it with the stored models.
 */
import { errorMessage, type IndexStatus, isVectorArmDegraded } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import type { StoryIndex } from "./story-index";

export interface IndexStatusNeeds {
  database: Pick<StoryDatabase, "getDb" | "isSqliteVecAvailable">;
  models: Pick<ModelResolution, "resolveEmbeddingModel">;
  storyIndex: Pick<StoryIndex, "isEmbeddingSweepInflight">;
  log: Logger;
}

interface FaceStatus {
  count: number;
  /** Entries that still wait for their vectors. */
  pending: number;
  /** The model of one stored vector. */
  model: string | null;
}

/**
 * A table name cannot be bound as a parameter and goes into the SQL text as it is, so this union
 * is what limits it to two known names.
 */
type EntryTable = "tessary_craft_entry" | "tessary_entry";

/** The source kinds of what a project can be searched for, in the order in which one of them names the model. */
const STORY_FACES = {
  projectAssets: "asset_card",
  assetCards: "setting_card",
  settingMd: "setting_md",
  chapterChunks: "chapter",
  chapterSummaries: "chapter_summary",
};

/** How much of story and craft can be found, and whether by meaning too. What cannot be read counts as empty. */
export function readIndexStatus(needs: IndexStatusNeeds, projectId?: string): IndexStatus {
  const configuredModelId = readConfiguredModel(needs);
  // Without the sqlite-vec extension this is false whatever the counts say. With it, no pending
  // entries and stored models of ["embedder"] still count as degraded once "another" is
  // configured.
  const isDegraded = (pending: number, storedModels: readonly string[]) =>
    needs.database.isSqliteVecAvailable() && isVectorArmDegraded({ configuredModelId, pending, storedModels });

  const craft = readFaceStatus(needs, "tessary_craft_entry");
  const craftModels = readDistinctModels(needs, "tessary_craft_entry");
  const common = {
    embeddingConfiguredModelId: configuredModelId,
    sweepInflight: needs.storyIndex.isEmbeddingSweepInflight(),
    craft: { ...craft, degraded: isDegraded(craft.pending, craftModels), storedModels: craftModels },
  };
  // An empty id is treated like a missing one. The face counts are all zero, and the reply has the
  // same shape as for a project.
  if (!projectId) {
    const empty = { projectId: null, pending: 0, model: null, degraded: false, storedModels: [] };
    return { ...common, story: { ...countFaces(() => 0), ...empty } };
  }

  const ofProject = "project_id = ?";
  // Keyed by source kind, in the order of STORY_FACES. A Map keeps that order, and the choice of
  // `model` below depends on it.
  const faces = new Map(
    Object.values(STORY_FACES).map((kind) => [
      kind,
      readFaceStatus(needs, "tessary_entry", `${ofProject} AND source_kind = ?`, projectId, kind),
    ]),
  );
  const all = [...faces.values()];
  // Adds up the faces: with 2 chapters and 1 settings document waiting, the story has 3 pending.
  const pending = all.reduce((sum, face) => sum + face.pending, 0);
  // Asks for the whole project at once, not face by face, so a model used by several kinds is
  // listed once.
  const storedModels = readDistinctModels(needs, "tessary_entry", ofProject, projectId);
  return {
    ...common,
    story: {
      projectId,
      ...countFaces((kind) => faces.get(kind)?.count ?? 0),
      pending,
      model: all.find(({ model }) => model !== null)?.model ?? null,
      degraded: isDegraded(pending, storedModels),
      storedModels,
    },
  };
}

function countFaces(countOf: (sourceKind: string) => number) {
  const counts = Object.entries(STORY_FACES).map(([face, sourceKind]) => [face, countOf(sourceKind)]);
  // The entries of a record lose the names of its keys.
  return Object.fromEntries(counts) as Record<keyof typeof STORY_FACES, number>;
}

function readConfiguredModel({ models, log }: IndexStatusNeeds): string | null {
  try {
    // No model and a model that cannot be resolved both end as null; the second also leaves a
    // warning in the log.
    return models.resolveEmbeddingModel()?.modelId ?? null;
  } catch (error) {
    log.warn({ err: errorMessage(error) }, "index status: embedding model could not be resolved");
    return null;
  }
}

/** `condition` is one of our own texts; what comes from outside is bound. */
function readFaceStatus(
  { database, log }: IndexStatusNeeds,
  table: EntryTable,
  condition = "true",
  ...values: string[]
): FaceStatus {
  try {
    // `condition` and `more` both default to "true", so the WHERE clause is valid without any
    // filter. `pluck` gives the bare column value instead of a row. The limit matters for `model`,
    // where many rows can match; a count is a single row anyway.
    const read = <Value>(what: string, more = "true") =>
      database
        .getDb()
        .prepare<string[], Value>(`SELECT ${what} FROM ${table} WHERE ${condition} AND ${more} LIMIT 1`)
        .pluck()
        .get(...values);
    // An entry is pending while its `content_hash` is null. One failing query among these three
    // empties the whole face, not just its own figure.
    return {
      count: read<number>("count(*)") ?? 0,
      pending: read<number>("count(*)", "content_hash IS NULL") ?? 0,
      model: read<string>("model", "model IS NOT NULL") ?? null,
    };
  } catch (err) {
    log.warn({ table, err }, "index status: entries could not be counted");
    return { count: 0, pending: 0, model: null };
  }
}

function readDistinctModels(
  { database, log }: IndexStatusNeeds,
  table: EntryTable,
  condition = "true",
  ...values: string[]
): string[] {
  try {
    return database
      .getDb()
      .prepare<string[], string>(`SELECT DISTINCT model FROM ${table} WHERE ${condition} AND model IS NOT NULL`)
      .pluck()
      .all(...values);
  } catch (err) {
    log.warn({ table, err }, "index status: stored models could not be read");
    return [];
  }
}
