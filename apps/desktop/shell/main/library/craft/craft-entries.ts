import type { Database } from "better-sqlite3";
import { keptStatement } from "../../ground/database/kept-statement";
import { CRAFT_VECTORS } from "../../ground/database/tables/craft-entries";
import type { DocumentSummary } from "../../story/story-index/document-summary";
import { floatArrayToBuffer } from "../../story/story-index/vector-table";

/** One thing that the craft search finds. */
export interface CraftEntry {
  craftId: string;
  /** What a search can be narrowed by. */
  craftType: string;
  sourceKind: string;
  name: string;
  bodyText: string;
  tags: readonly string[] | null;
  source: string | null;
  summary?: DocumentSummary;
  /** Null while the entry waits for its vectors; so are `model` and `dim`. */
  hash: string | null;
  model: string | null;
  dim: number | null;
}

export interface CraftVector extends Pick<CraftEntry, "craftId" | "craftType" | "sourceKind"> {
  vectorId: string;
  kind: string;
  vector: readonly number[];
}

/** Inserts the entry or updates it in place. */
export const storeCraftEntry = (db: Database, entry: CraftEntry): void => storeCraftEntries(db, [entry]);

/** In one statement: behind each one, the index of the words writes down what it has gathered. */
export function storeCraftEntries(db: Database, entries: readonly CraftEntry[]): void {
  const rows = entries.map(({ tags, summary, ...entry }) => ({
    ...entry,
    tags: tags && JSON.stringify(tags),
    summaryText: summary?.text,
    summarySource: summary?.source,
    summaryHash: summary?.hash,
  }));
  db.prepare(UPSERT).run(JSON.stringify(rows));
}

export const deleteCraftEntry = (db: Database, craftId: string): void => deleteCraftEntries(db, [craftId]);

export function deleteCraftEntries(db: Database, craftIds: readonly string[]): void {
  const statement = "DELETE FROM tessary_craft_entry WHERE craft_id IN (SELECT value FROM json_each(?))";
  db.prepare(statement).run(JSON.stringify(craftIds));
}

/** Only while the vector extension is loaded, like everything about vectors here. */
export function insertCraftVector(db: Database, { vector, ...row }: CraftVector): void {
  keptStatement(db, INSERT_VECTOR).run({ ...row, embedding: floatArrayToBuffer(vector) });
}

/** By its own id: any other way to find it walks through all vectors. */
export function deleteCraftVector(db: Database, vectorId: string): void {
  keptStatement(db, `DELETE FROM ${CRAFT_VECTORS.name} WHERE vector_id = ?`).run(vectorId);
}

const INSERT_VECTOR = `
  INSERT INTO ${CRAFT_VECTORS.name} (vector_id, craft_id, craft_type, source_kind, vector_kind, embedding)
  VALUES (@vectorId, @craftId, @craftType, @sourceKind, @kind, @embedding)`;

const COLUMNS = {
  craft_id: "craftId",
  craft_type: "craftType",
  source_kind: "sourceKind",
  name: "name",
  body_text: "bodyText",
  tags: "tags",
  source: "source",
  summary_text: "summaryText",
  summary_source: "summarySource",
  summary_hash: "summaryHash",
  content_hash: "hash",
  model: "model",
  dim: "dim",
};

const columns = Object.keys(COLUMNS);
const UPSERT = `
  INSERT INTO tessary_craft_entry (${columns.join(", ")}, updated_at)
  SELECT ${Object.values(COLUMNS)
    .map((field) => `value ->> '$.${field}'`)
    .join(", ")}, datetime('now')
  FROM json_each(?) WHERE true
  ON CONFLICT (craft_id) DO UPDATE SET ${[...columns.slice(1), "updated_at"]
    .map((column) => `${column} = excluded.${column}`)
    .join(", ")}`;
