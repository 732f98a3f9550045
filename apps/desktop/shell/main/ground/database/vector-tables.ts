import type { Database } from "better-sqlite3";
import { storedStatement } from "./create-table";

/** The vectors of a table's entries. Exists only while the vector extension is loaded. */
export interface VectorTable {
  name: string;
  /** The table of the entries, whose `content_hash` tells that all their vectors are stored. */
  entries: string;
  /** What a search for neighbours can be narrowed by. None of these columns holds NULL. */
  columns: readonly string[];
  /** Parts of its statement that tables of earlier structures lack. */
  signs: readonly string[];
}

/** Of a new table. It takes the embedding model's own dimension once there is a model. */
const FIRST_DIMENSION = 1024;

/** Keeps a table of today's structure, whatever its dimension. Answers whether it replaced one of an earlier structure. */
export function createVectorTable(db: Database, table: VectorTable): boolean {
  const stored = storedStatement(db, table.name);
  if (stored !== undefined && table.signs.every((sign) => stored.includes(sign))) return false;
  replaceVectorTable(db, table, FIRST_DIMENSION);
  return stored !== undefined;
}

/** Drops all vectors of the table and marks their entries as waiting, so that the next reindex embeds them again. */
export function replaceVectorTable(db: Database, table: VectorTable, dimension: number): void {
  const { name, entries, columns } = table;
  db.transaction(() => {
    db.exec(`DROP TABLE IF EXISTS ${name};
      CREATE VIRTUAL TABLE ${name} USING vec0(
        vector_id TEXT PRIMARY KEY, ${columns.join(", ")}, embedding float[${dimension}] distance_metric=cosine);
      UPDATE ${entries} SET content_hash = NULL WHERE model IS NOT NULL`);
  })();
}
