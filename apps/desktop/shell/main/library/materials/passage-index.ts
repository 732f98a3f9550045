import { MATERIAL_CRAFT_ID_PREFIX, type Material } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import { inPortions } from "../../story/story-index/in-portions";
import { deleteEntries, type EntryToStore, storeEntries } from "../../story/story-index/write-entry";
import { deleteCraftEntry, deleteCraftVector, insertCraftVector, storeCraftEntry } from "../craft/craft-entries";
import { materialChapterRef, materialChunkCraftId, materialEntryId } from "./material-ids";
import type { MaterialPassage } from "./passage-text-job";

/** In the story index. */
export const MATERIAL_SOURCE_KIND = "material";
/** In the craft index. */
export const MATERIAL_CHUNK_SOURCE_KIND = "material_chunk";

export interface PassageToStore {
  passage: MaterialPassage;
  /** Of all passages of the material. */
  hash: string;
  embedded?: { vector: number[]; modelId: string };
}

type Owned = Pick<Material, "materialId" | "name">;

/** Where the passages of a lane are searched. */
export interface PassageIndex {
  idOf(materialId: string, passage: MaterialPassage): string;
  listIds(db: Database, materialId: string): string[];
  /** How many have the vector of their present text, from this model if one is named. */
  countEmbedded(db: Database, materialId: string, hash: string, modelId?: string): number;
  /** The text of a passage that waits for its vector. */
  findWaitingText(db: Database): (id: string) => string | undefined;
  store(db: Database, material: Owned, passages: readonly PassageToStore[], hasVectors: boolean): void;
  remove(db: Database, ids: readonly string[], hasVectors: boolean): void;
}

/** Unlike a pattern, a range finds its way through the index. */
const rangeOf = (materialId: string, prefix = ""): [from: string, to: string] => [
  `${prefix}${materialId}.ch`,
  `${prefix}${materialId}.ci`,
];

const IS_EMBEDDED = "AND content_hash = ? AND model = coalesce(?, model)";

export function storyPassages(projectId: string): PassageIndex {
  const from = `FROM tessary_entry
    WHERE project_id = ? AND chapter_id >= ? AND chapter_id < ? AND source_kind = '${MATERIAL_SOURCE_KIND}'`;
  const idOf = (materialId: string, { chapterIndex, chunkIndex }: MaterialPassage) =>
    materialEntryId(projectId, materialId, chapterIndex, chunkIndex);
  return {
    idOf,
    listIds: (db, materialId) =>
      db
        .prepare<string[], string>(`SELECT entry_id ${from}`)
        .pluck()
        .all(projectId, ...rangeOf(materialId)),
    countEmbedded: (db, materialId, hash, modelId) =>
      db
        .prepare<unknown[], number>(`SELECT count(*) ${from} ${IS_EMBEDDED}`)
        .pluck()
        .get(projectId, ...rangeOf(materialId), hash, modelId) ?? 0,
    findWaitingText(db) {
      const find = db
        .prepare<[string], string>("SELECT body_text FROM tessary_entry WHERE entry_id = ? AND content_hash IS NULL")
        .pluck();
      return (id) => find.get(id);
    },
    store(db, { materialId, name }, passages, hasVectors) {
      const entries = passages.map(({ passage, hash, embedded }): EntryToStore => {
        const { label, text, chapterIndex, chunkIndex: _position, ...range } = passage;
        const id = idOf(materialId, passage);
        const entry = {
          projectId,
          id,
          sourceKind: MATERIAL_SOURCE_KIND,
          type: MATERIAL_SOURCE_KIND,
          name: `${name}·${label}`,
          bodyText: text,
          passage: { ...range, chapterId: materialChapterRef(materialId, chapterIndex), chapterIndex, indexText: text },
          hash,
          vectorTexts: [{ kind: "chunk", text }],
        } as const;
        return { entryId: id, entry, vectors: embedded && [embedded.vector] };
      });
      if (hasVectors) {
        deleteVectors(
          db,
          entries.map(({ entryId }) => entryId),
        );
      }
      storeEntries(db, entries, passages[0]?.embedded?.modelId);
    },
    remove: deleteEntries,
  };
}

const craftId = (materialId: string, { chapterIndex, chunkIndex }: MaterialPassage) =>
  materialChunkCraftId(materialId, chapterIndex, chunkIndex);

export const craftPassages: PassageIndex = {
  idOf: craftId,
  listIds: (db, materialId) =>
    db
      .prepare<string[], string>("SELECT craft_id FROM tessary_craft_entry WHERE craft_id >= ? AND craft_id < ?")
      .pluck()
      .all(...rangeOf(materialId, MATERIAL_CRAFT_ID_PREFIX)),
  countEmbedded: (db, materialId, hash, modelId) =>
    db
      .prepare<unknown[], number>(
        `SELECT count(*) FROM tessary_craft_entry WHERE craft_id >= ? AND craft_id < ? ${IS_EMBEDDED}`,
      )
      .pluck()
      .get(...rangeOf(materialId, MATERIAL_CRAFT_ID_PREFIX), hash, modelId) ?? 0,
  findWaitingText(db) {
    const find = db
      .prepare<[string], string>(
        "SELECT body_text FROM tessary_craft_entry WHERE craft_id = ? AND content_hash IS NULL",
      )
      .pluck();
    return (id) => find.get(id);
  },
  store(db, { materialId, name }, passages, hasVectors) {
    for (const { passage, hash, embedded } of passages) {
      const id = craftId(materialId, passage);
      const entry = { craftId: id, craftType: "material", sourceKind: MATERIAL_CHUNK_SOURCE_KIND };
      storeCraftEntry(db, {
        ...entry,
        name: `${name}·${passage.label}·c${passage.chunkIndex}`,
        bodyText: passage.text,
        tags: null,
        source: name,
        hash: embedded ? hash : null,
        model: embedded?.modelId ?? null,
        dim: embedded?.vector.length ?? null,
      });
      if (!hasVectors) continue;
      deleteCraftVector(db, id);
      if (embedded) insertCraftVector(db, { ...entry, vectorId: id, kind: "chunk", vector: embedded.vector });
    }
  },
  remove(db, ids, hasVectors) {
    for (const id of ids) {
      deleteCraftEntry(db, id);
      if (hasVectors) deleteCraftVector(db, id);
    }
  },
};

export const passageIndexOf = (projectId: string | null): PassageIndex =>
  projectId === null ? craftPassages : storyPassages(projectId);

/**
 * Takes passages out of the search that belong to no registered material: those of one that has just been deleted, or of a
 * deletion that was cut short.
 */
export async function removeOrphanPassages(database: StoryDatabase, projectId: string | null): Promise<void> {
  const db = database.getDb();
  const index = passageIndexOf(projectId);
  const orphans =
    projectId === null
      ? db.prepare<[], string>(CRAFT_ORPHANS).pluck().all()
      : db.prepare<[string], string>(`${STORY_ORPHANS} AND project_id = ?`).pluck().all(projectId);
  await removePassages(database, index, orphans);
}

/** Of a material without a record, wherever they are. */
export async function removePassagesEverywhere(database: StoryDatabase, materialId: string): Promise<void> {
  const db = database.getDb();
  const inProjects = db
    .prepare<string[], string>(`${STORY_ORPHANS} AND chapter_id >= ? AND chapter_id < ?`)
    .pluck()
    .all(...rangeOf(materialId));
  await removePassages(database, storyPassages(""), inProjects);
  await removePassages(database, craftPassages, craftPassages.listIds(db, materialId));
}

/** A material that is registered again meanwhile keeps what it has: its new passages have the same ids. */
export async function removePassages(
  database: StoryDatabase,
  index: PassageIndex,
  ids: readonly string[],
): Promise<void> {
  const isRegistered = database
    .getDb()
    .prepare<[string], 1>("SELECT 1 FROM tessary_material WHERE material_id = ?")
    .pluck();
  await inPortions(database, ids, (db, portion) => {
    const orphans = portion.filter((id) => isRegistered.get(/mat-[0-9a-f]{12}/.exec(id)?.[0] ?? "") === undefined);
    index.remove(db, orphans, database.isSqliteVecAvailable());
  });
}

// An id of a material has 16 characters.
const STORY_ORPHANS = `SELECT entry_id FROM tessary_entry WHERE source_kind = '${MATERIAL_SOURCE_KIND}'
  AND substr(chapter_id, 1, 16) NOT IN (SELECT material_id FROM tessary_material)`;
const CRAFT_ORPHANS = `SELECT craft_id FROM tessary_craft_entry WHERE source_kind = '${MATERIAL_CHUNK_SOURCE_KIND}'
  AND substr(craft_id, 5, 16) NOT IN (SELECT material_id FROM tessary_material)`;
