import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import { storedStatement } from "./create-table";

/** The vectors of a table's entries. Exists only while the vector extension is loaded. */
export interface VectorTable {
  name: string;
  /** The table of the entries, whose `content_hash` tells that all their vectors are stored. */
  entries: string;
  /**
   * What a search for neighbours can be narrowed by. None of these columns holds NULL. Vectors that differ in the partition
   * key lie apart: a search for one value does not read the others.
   */
  columns: readonly string[];
  /** Parts of its statement that tables of earlier structures lack. */
  signs: readonly string[];
}

/** Of a new table. It takes the embedding model's own dimension once there is a model. */
const FIRST_DIMENSION = 1024;

/**
 * Keeps a table of today's structure, whatever its dimension. Answers whether it replaced one of an earlier structure, whose
 * vectors are lost.
 */
export function createVectorTable(db: Database, table: VectorTable, log: Logger): boolean {
  const stored = storedStatement(db, table.name);
  if (stored !== undefined && table.signs.every((sign) => stored.includes(sign))) {
    if (stored.includes(table.columns.join(", "))) return false;
    try {
      regroupVectors(db, table, dimensionIn(stored));
    } catch (error) {
      // It takes several times the room of the vectors. A search in the former table is slower, and finds the same.
      log.warn(
        { err: errorMessage(error), table: table.name },
        "vectors not regrouped - tried again at the next start",
      );
    }
    return false;
  }
  replaceVectorTable(db, table, FIRST_DIMENSION);
  return stored !== undefined;
}

/** The length of the vectors that a table takes, by the statement that made it. */
export const dimensionIn = (statement: string): number => Number(/float\[(\d+)\]/.exec(statement)?.[1]);

/** Drops all vectors of the table and marks their entries as waiting, so that the next reindex embeds them again. */
export function replaceVectorTable(db: Database, table: VectorTable, dimension: number): void {
  db.transaction(() => {
    makeAnew(db, table, dimension);
    db.exec(`UPDATE ${table.entries} SET content_hash = NULL WHERE model IS NOT NULL`);
  })();
}

/** For a table with the same columns and another partition key. Takes seconds for a library of novels, and only once. */
function regroupVectors(db: Database, table: VectorTable, dimension: number): void {
  const columns = ["vector_id", ...table.columns.map((column) => column.split(" ")[0]), "embedding"].join(", ");
  db.transaction(() => {
    db.exec(`CREATE TEMP TABLE kept_vectors AS SELECT ${columns} FROM ${table.name}`);
    makeAnew(db, table, dimension);
    db.exec(`INSERT INTO ${table.name} (${columns}) SELECT ${columns} FROM kept_vectors; DROP TABLE kept_vectors`);
  })();
}

function makeAnew(db: Database, { name, columns }: VectorTable, dimension: number): void {
  db.exec(`DROP TABLE IF EXISTS ${name};
    CREATE VIRTUAL TABLE ${name} USING vec0(
      vector_id TEXT PRIMARY KEY, ${columns.join(", ")}, embedding float[${dimension}] distance_metric=cosine)`);
}
