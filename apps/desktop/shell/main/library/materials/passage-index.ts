/*
 * Keeps the passages of library materials in two search indexes, the story entries of one project
 * and the craft entries, behind one set of operations. passageIndexOf picks the index from the
 * project id. Both find the rows of a material by a range of ids, so they depend on how those ids
 * sort as text. In both, a row without a content hash counts as waiting for its vector. The
 * functions at the end gather ids by walking or listing, then hand them to removePassages, which
 * asks the register once more before it deletes.
 */
import { MATERIAL_CRAFT_ID_PREFIX, type Material } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import { inPortions } from "../../story/story-index/in-portions";
import { deleteEntries, type EntryToStore, storeEntries } from "../../story/story-index/write-entry";
import { deleteCraftEntries, deleteCraftVector, insertCraftVector, storeCraftEntries } from "../craft/craft-entries";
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
  /**
   * Missing while the vector is still to be made; the passage is then stored with its text alone.
   */
  embedded?: { vector: number[]; modelId: string };
}

type Owned = Pick<Material, "materialId" | "name">;

/** Where the passages of a lane are searched. */
export interface PassageIndex {
  /**
   * Depends on the position, chapter index and chunk index, and not on text or label. A passage
   * that is cut anew at the same position therefore gets the same id.
   */
  idOf(materialId: string, passage: MaterialPassage): string;
  listIds(db: Database, materialId: string): string[];
  /** The id of the first material behind a place in the order of ids. */
  nextMaterial(db: Database): (after: string) => string | undefined;
  /** How many have the vector of their present text, from this model if one is named. */
  countEmbedded(db: Database, materialId: string, hash: string, modelId?: string): number;
  /** The text of a passage that waits for its vector. */
  findWaitingText(db: Database): (id: string) => string | undefined;
  /**
   * With hasVectors, the former vectors of these ids go first, also for passages that bring no new
   * one. Otherwise a vector made from an older text would still be found under the id.
   */
  store(db: Database, material: Owned, passages: readonly PassageToStore[], hasVectors: boolean): void;
  /** Whether the passage stands under the material's present name. */
  isNamedAfter(db: Database, material: Owned, passage: MaterialPassage): boolean;
  /**
   * Changes what the rows are called and leaves text, hash and model alone, so a new name calls
   * for no new vectors. Rows are reached through the given passages; one whose position is not
   * among them keeps its former name.
   */
  rename(db: Database, material: Owned, passages: readonly MaterialPassage[]): void;
  remove(db: Database, ids: readonly string[], hasVectors: boolean): void;
}

/** Unlike a pattern, a range finds its way through the index. */
const rangeOf = (materialId: string, prefix = ""): [from: string, to: string] => [
  `${prefix}${materialId}.ch`,
  `${prefix}${materialId}.ci`,
];

/** Behind the ids of all materials, whose digits are hexadecimal. */
const LAST_MATERIAL = "mat-g";

/**
 * With no model named, the comparison becomes model = model, which holds for any row that has a
 * model and fails where it is null. The hash covers the whole material, so a change in one passage
 * makes the count of the new hash start from zero.
 */
const IS_EMBEDDED = "AND content_hash = ? AND model = coalesce(?, model)";

export function storyPassages(projectId: string): PassageIndex {
  // Placeholders are the project, then a lower bound that is included and an upper one that is
  // not. For mat-0123456789ab they are mat-0123456789ab.ch and mat-0123456789ab.ci: "i" follows
  // "h", so whatever begins with .ch lies between them, whatever its chapter number.
  const from = `FROM tessary_entry
    WHERE project_id = ? AND chapter_id >= ? AND chapter_id < ? AND source_kind = '${MATERIAL_SOURCE_KIND}'`;
  const idOf = (materialId: string, { chapterIndex, chunkIndex }: MaterialPassage) =>
    materialEntryId(projectId, materialId, chapterIndex, chunkIndex);
  const nameOf = ({ name }: Owned, { label }: MaterialPassage) => `${name}·${label}`;
  return {
    idOf,
    listIds: (db, materialId) =>
      db
        .prepare<string[], string>(`SELECT entry_id ${from}`)
        .pluck()
        .all(projectId, ...rangeOf(materialId)),
    nextMaterial(db) {
      // Sixteen characters are "mat-" and twelve hexadecimal digits, which cuts the reference of a
      // chapter down to the id of its material.
      const next = db
        .prepare<string[], string>(`SELECT substr(chapter_id, 1, 16) ${from} ORDER BY chapter_id LIMIT 1`)
        .pluck();
      return (after) => next.get(projectId, after, LAST_MATERIAL);
    },
    countEmbedded: (db, materialId, hash, modelId) =>
      db
        .prepare<unknown[], number>(`SELECT count(*) ${from} ${IS_EMBEDDED}`)
        .pluck()
        .get(projectId, ...rangeOf(materialId), hash, modelId) ?? 0,
    findWaitingText(db) {
      // Prepared once and kept by the returned function, so that asking for many passages in a row
      // does not compile the statement again.
      const find = db
        .prepare<[string], string>("SELECT body_text FROM tessary_entry WHERE entry_id = ? AND content_hash IS NULL")
        .pluck();
      return (id) => find.get(id);
    },
    store(db, material, passages, hasVectors) {
      const { materialId } = material;
      const entries = passages.map(({ passage, hash, embedded }): EntryToStore => {
        // What is left in range are the positions in the text. Label and chunk index are taken out
        // so that they do not slip into the stored passage through the spread below.
        const { label: _label, text, chapterIndex, chunkIndex: _position, ...range } = passage;
        const id = idOf(materialId, passage);
        const entry = {
          projectId,
          id,
          sourceKind: MATERIAL_SOURCE_KIND,
          type: MATERIAL_SOURCE_KIND,
          name: nameOf(material, passage),
          bodyText: text,
          passage: { ...range, chapterId: materialChapterRef(materialId, chapterIndex), chapterIndex, indexText: text },
          hash,
          vectorTexts: [{ kind: "chunk", text }],
        } as const;
        return { entryId: id, entry, vectors: embedded && [embedded.vector] };
      });
      // Must come before storeEntries, which brings the new vectors under the same ids.
      if (hasVectors) {
        deleteVectors(
          db,
          entries.map(({ entryId }) => entryId),
        );
      }
      // One model id holds for the whole call and is read from the first passage, so the passages
      // of one call have to come from the same model, or all be without vectors.
      storeEntries(db, entries, passages[0]?.embedded?.modelId);
    },
    isNamedAfter: (db, material, passage) =>
      db
        .prepare("SELECT 1 FROM tessary_entry WHERE entry_id = ? AND name = ?")
        .get(idOf(material.materialId, passage), nameOf(material, passage)) !== undefined,
    rename(db, material, passages) {
      const rename = db.prepare("UPDATE tessary_entry SET name = ? WHERE entry_id = ?");
      for (const passage of passages) rename.run(nameOf(material, passage), idOf(material.materialId, passage));
    },
    remove: deleteEntries,
  };
}

const craftId = (materialId: string, { chapterIndex, chunkIndex }: MaterialPassage) =>
  materialChunkCraftId(materialId, chapterIndex, chunkIndex);
/**
 * Unlike the name in the story index, this one also tells the chunk: material "A", label "B" and
 * chunk index 2 give "A·B·c2".
 */
const craftName = ({ name }: Owned, { label, chunkIndex }: MaterialPassage) => `${name}·${label}·c${chunkIndex}`;

export const craftPassages: PassageIndex = {
  idOf: craftId,
  listIds: (db, materialId) =>
    db
      .prepare<string[], string>("SELECT craft_id FROM tessary_craft_entry WHERE craft_id >= ? AND craft_id < ?")
      .pluck()
      .all(...rangeOf(materialId, MATERIAL_CRAFT_ID_PREFIX)),
  nextMaterial(db) {
    // SQLite counts characters from 1: starting at 5 skips the four characters before the material
    // id, and the next sixteen are the id itself. The caller thus gets a bare id, as from the
    // story index.
    const next = db
      .prepare<string[], string>(
        `SELECT substr(craft_id, 5, 16) FROM tessary_craft_entry WHERE craft_id >= ? AND craft_id < ?
         ORDER BY craft_id LIMIT 1`,
      )
      .pluck();
    const place = (id: string) => `${MATERIAL_CRAFT_ID_PREFIX}${id}`;
    return (after) => next.get(place(after), place(LAST_MATERIAL));
  },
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
  store(db, material, passages, hasVectors) {
    const entries = passages.map(({ passage, hash, embedded }) => {
      const id = craftId(material.materialId, passage);
      return {
        passage,
        hash,
        embedded,
        entry: { craftId: id, craftType: "material", sourceKind: MATERIAL_CHUNK_SOURCE_KIND },
      };
    });
    // All vectors come first. After each entry they would make the index of the words write down what it has gathered.
    for (const { embedded, entry } of hasVectors ? entries : []) {
      // A passage has a single vector, so the craft id serves as the vector's id too, and remove
      // can delete by it without looking anything up.
      const vectorId = entry.craftId;
      deleteCraftVector(db, vectorId);
      if (embedded) insertCraftVector(db, { ...entry, vectorId, kind: "chunk", vector: embedded.vector });
    }
    // Hash, model and dimension are set together or not at all. A null hash is what
    // findWaitingText looks for, and it keeps the passage out of countEmbedded.
    storeCraftEntries(
      db,
      entries.map(({ passage, hash, embedded, entry }) => ({
        ...entry,
        name: craftName(material, passage),
        bodyText: passage.text,
        tags: null,
        source: material.name,
        hash: embedded ? hash : null,
        model: embedded?.modelId ?? null,
        dim: embedded?.vector.length ?? null,
      })),
    );
  },
  isNamedAfter: (db, material, passage) =>
    db
      .prepare("SELECT 1 FROM tessary_craft_entry WHERE craft_id = ? AND name = ?")
      .get(craftId(material.materialId, passage), craftName(material, passage)) !== undefined,
  rename(db, material, passages) {
    const rename = db.prepare("UPDATE tessary_craft_entry SET name = ?, source = ? WHERE craft_id = ?");
    for (const passage of passages)
      rename.run(craftName(material, passage), material.name, craftId(material.materialId, passage));
  },
  remove(db, ids, hasVectors) {
    for (const id of hasVectors ? ids : []) deleteCraftVector(db, id);
    deleteCraftEntries(db, ids);
  },
};

/**
 * Null stands for the craft index, which belongs to no project.
 */
export const passageIndexOf = (projectId: string | null): PassageIndex =>
  projectId === null ? craftPassages : storyPassages(projectId);

/**
 * Takes passages out of the search that belong to no registered material: those of one that has just been deleted, or of a
 * deletion that was cut short.
 */
export async function removeOrphanPassages(database: StoryDatabase, projectId: string | null): Promise<void> {
  const db = database.getDb();
  const index = passageIndexOf(projectId);
  const isRegistered = db.prepare("SELECT 1 FROM tessary_material WHERE material_id = ?");
  // The walk is lazy: the next material is looked up after the removal of the present one has
  // ended. Each lookup is a finished query, so none is open on the connection while rows are
  // deleted.
  for (const materialId of materialsIn(index.nextMaterial(db))) {
    if (!isRegistered.get(materialId)) await removePassages(database, index, index.listIds(db, materialId));
  }
}

/** From one material to the next: a library of novels has more than a million passages. */
function* materialsIn(nextMaterial: (after: string) => string | undefined): Generator<string> {
  // Gives ".ci", the bare end of a material's range. After mat-00000000000a the search goes on
  // from mat-00000000000a.ci, behind its chapters, so one lookup passes over all its passages.
  // Going by id rather than by count, it skips nothing when rows vanish on the way.
  const [, end] = rangeOf("");
  for (let id = nextMaterial("mat-"); id; id = nextMaterial(`${id}${end}`)) yield id;
}

/** Of a material without a record, wherever they are. */
export async function removePassagesEverywhere(database: StoryDatabase, materialId: string): Promise<void> {
  const db = database.getDb();
  const projectIds = db.prepare<[], string>("SELECT project_id FROM projects").pluck().all();
  // The ids are listed index by index, right before their removal, and not for all projects
  // beforehand.
  for (const index of [...projectIds.map(storyPassages), craftPassages]) {
    await removePassages(database, index, index.listIds(db, materialId));
  }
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
    // Asked within the portion that deletes, since the ids were listed earlier and a material may
    // have been registered between two portions. Story and craft ids both contain the material id,
    // so one pattern serves both.
    const orphans = portion.filter((id) => isRegistered.get(/mat-[0-9a-f]{12}/.exec(id)?.[0] ?? "") === undefined);
    index.remove(db, orphans, database.isSqliteVecAvailable());
  });
}
