import type { ResolvedModel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import { vectorIdOf } from "../../ground/database/entry-ids";
import { plainId, storedId } from "../../ground/database/stored-ids";
import { createWorkQueues } from "../../ground/work-queues";
import { askOnce } from "./ask-once";
import { createTextEmbedding, type EmbeddingWarnings, type EmbedTextsNeeds, type VectorText } from "./embed-texts";
import type { EmbeddingCalls } from "./embedding-calls";
import { floatArrayToBuffer } from "./vector-table";

/** Which index keeps an entry. "asset_card" is a file of the asset library, "setting_card" a card of the story's plan. */
export type SourceKind = "asset_card" | "setting_card" | "setting_md" | "chapter" | "chapter_summary" | "material";

/** One thing that the story search finds. */
export interface IndexEntry {
  projectId: string;
  /** As the project knows it; another project may have the same. */
  id: string;
  sourceKind: SourceKind;
  /** What a search can be narrowed by: the type of a card, asset or setting, else the source kind. */
  type: string;
  name: string;
  bodyText: string;
  status?: string;
  summary?: { text: string | null; source?: string | null; hash?: string | null };
  passage?: EntryPassage;
  /** Of everything that the entry is made from. */
  hash: string;
  /** Stored all or none. */
  vectorTexts: readonly VectorText[];
}

/** Where in a chapter or material the text stands. */
export interface EntryPassage {
  chapterId: string;
  chapterIndex: number | null;
  charStart: number;
  charEnd: number;
  paraStart: number;
  paraEnd: number;
  indexText: string;
}

export interface StoredEntry {
  sourceKind: string;
  /** Null while the entry waits for its vectors. */
  contentHash: string | null;
  model: string | null;
  summaryText: string | null;
  summarySource: string | null;
  summaryHash: string | null;
}

export interface WriteOptions {
  calls: EmbeddingCalls;
  warnings: EmbeddingWarnings;
  logFields: Record<string, unknown>;
  /** Embeds anew, with whichever model is configured now, even what has not changed. */
  force?: boolean;
  /** A run asks once for all its entries. */
  resolveModel?: () => ResolvedModel | undefined;
  /** The old vectors serve until there are new ones. */
  keepsFormerVectors?: boolean;
  /** Whether there still is what the entry tells of. It may have gone while the provider made the vectors. */
  stillExists?: () => boolean;
  /** Rows that belong to the entry, written with it or not at all. */
  alongside?: (db: Database, entryId: string) => void;
}

export interface EntryWriterNeeds extends EmbedTextsNeeds {
  database: StoryDatabase;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
}

export type EntryWriter = ReturnType<typeof createEntryWriter>;

export function createEntryWriter(needs: EntryWriterNeeds) {
  const { database, resolveEmbeddingModel } = needs;
  const embedTexts = createTextEmbedding(needs);
  const inflightWrites = createWorkQueues();

  const readStoredEntry = (projectId: string, id: string): StoredEntry | undefined => {
    const db = database.getDb();
    return db
      .prepare<[string, string], StoredEntry>(
        `SELECT source_kind AS sourceKind, content_hash AS contentHash, model, summary_text AS summaryText,
           summary_source AS summarySource, summary_hash AS summaryHash
         FROM tessary_entry WHERE entry_id = ? AND project_id = ?`,
      )
      .get(storedId(db, "tessary_entry", projectId, id), projectId);
  };

  const write = async (entry: IndexEntry, options: WriteOptions): Promise<boolean> => {
    const { force, resolveModel = resolveEmbeddingModel, keepsFormerVectors, stillExists, alongside } = options;
    const { projectId, id, hash, vectorTexts } = entry;
    if (!force && readStoredEntry(projectId, id)?.contentHash === hash) return false;
    const embedded = await embedTexts({
      ...options,
      projectId,
      texts: vectorTexts,
      resolveModel,
      mayChangeModel: force,
    });
    return database.transaction((db) => {
      if (stillExists && !stillExists()) return false;
      const hasVectors = database.isSqliteVecAvailable();
      const entryId = storedId(db, "tessary_entry", projectId, id);
      if (hasVectors && (embedded || !keepsFormerVectors)) deleteVectors(db, [entryId]);
      const changed = storeEntries(db, [{ entryId, entry, vectors: embedded?.vectors }], embedded?.modelId);
      alongside?.(db, entryId);
      return changed;
    });
  };

  return {
    embedTexts,
    readStoredEntry,

    /** The ids, as the project knows them, of all entries that one index keeps. */
    listStoredIds: (projectId: string, sourceKind: SourceKind): string[] =>
      database
        .getDb()
        .prepare<[string, string], string>(
          `SELECT ${plainId("entry_id")} FROM tessary_entry WHERE project_id = ? AND source_kind = ?`,
        )
        .pluck()
        .all(projectId, sourceKind),

    /**
     * Answers false when the entry is stored like this already. Without a vector it is stored for the search by words, and
     * embedded at its next write. An entry's writes follow each other: an older text whose vectors took long must not
     * replace a newer one.
     */
    writeIndexEntry: (entry: IndexEntry, options: WriteOptions): Promise<boolean> =>
      inflightWrites(`${entry.projectId}:${entry.id}`, () => write(entry, options)),

    /** `alongside` deletes the rows that belong to the entry. */
    deleteIndexEntry(projectId: string, id: string, alongside?: (db: Database, entryId: string) => void): void {
      database.transaction((db) => {
        const entryId = storedId(db, "tessary_entry", projectId, id);
        deleteEntries(db, [entryId], database.isSqliteVecAvailable());
        alongside?.(db, entryId);
      });
    },
  };
}

export interface EntryToStore {
  entryId: string;
  entry: IndexEntry;
  /** One for each of the entry's texts to embed, or none. */
  vectors?: readonly number[][];
}

/**
 * Inserts entries or updates them in place, so that their row numbers stay. Their former vectors are gone already. Answers
 * whether there was anything new.
 */
export function storeEntries(db: Database, entries: readonly EntryToStore[], modelId: string | undefined): boolean {
  const rows = entries.map(({ entryId, entry: { type, summary, passage, hash, ...entry }, vectors }) => ({
    ...entry,
    ...passage,
    entryId,
    type,
    hash: vectors && hash,
    model: vectors && modelId,
    dim: vectors?.[0]?.length,
    summaryText: summary?.text,
    summarySource: summary?.source,
    summaryHash: summary?.hash,
  }));
  // In one statement, and the vectors behind it: after each one the index of the words writes down what it has gathered.
  const { changes } = db.prepare(UPSERT).run(JSON.stringify(rows));
  const insertVector = askOnce(() => db.prepare(INSERT_VECTOR));
  for (const { entryId, entry, vectors } of entries) {
    const { projectId, type, sourceKind, status, vectorTexts } = entry;
    for (const [at, vector] of vectors?.entries() ?? []) {
      const kind = vectorTexts[at]?.kind ?? "body";
      const row = [vectorIdOf(entryId, kind), projectId, entryId, type, sourceKind, kind, status ?? ""];
      insertVector().run(...row, floatArrayToBuffer(vector));
    }
  }
  return changes > 0 || entries.some(({ vectors }) => vectors !== undefined);
}

/** Takes entries out of the search, with their vectors. The ids are those under which they are stored. */
export function deleteEntries(db: Database, entryIds: readonly string[], hasVectors: boolean): void {
  if (hasVectors) deleteVectors(db, entryIds);
  const statement = "DELETE FROM tessary_entry WHERE entry_id IN (SELECT value FROM json_each(?))";
  db.prepare(statement).run(JSON.stringify(entryIds));
}

const INSERT_VECTOR = `
  INSERT INTO entry_vec
    (vector_id, project_id, entry_id, entry_type, source_kind, vector_kind, status, visibility, embedding)
  VALUES (?, ?, ?, ?, ?, ?, ?, 'known', ?)`;

const COLUMNS = {
  entry_type: "type",
  // An asset that happens to have the id of a card does not make a file of the card.
  source_kind: "sourceKind",
  name: "name",
  body_text: "bodyText",
  status: "status",
  content_hash: "hash",
  model: "model",
  dim: "dim",
  summary_text: "summaryText",
  summary_source: "summarySource",
  summary_hash: "summaryHash",
  chapter_id: "chapterId",
  chapter_index: "chapterIndex",
  char_start: "charStart",
  char_end: "charEnd",
  para_start: "paraStart",
  para_end: "paraEnd",
  index_text: "indexText",
};

const columns = Object.keys(COLUMNS);
const updates = columns.map((column) =>
  column === "source_kind"
    ? "source_kind = iif(excluded.source_kind = 'asset_card', source_kind, excluded.source_kind)"
    : `${column} = excluded.${column}`,
);

const UPSERT = `
  INSERT INTO tessary_entry (entry_id, project_id, ${columns.join(", ")})
  SELECT ${["entryId", "projectId", ...Object.values(COLUMNS)].map((field) => `value ->> '$.${field}'`).join(", ")}
  FROM json_each(?) WHERE true
  ON CONFLICT (entry_id) DO UPDATE SET ${updates.join(", ")}, updated_at = datetime('now')
  WHERE (${columns.join(", ")}) IS NOT (${columns.map((column) => `excluded.${column}`).join(", ")})`;
