import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";

/** Entries with their words and vectors take up to a millisecond each. */
const ROWS_TOGETHER = 25;

/** Changes many rows in short transactions, so that the author's next click does not wait for all of them. */
export async function inPortions<Row>(
  { transaction }: Pick<StoryDatabase, "transaction">,
  rows: readonly Row[],
  change: (db: Database, portion: readonly Row[]) => void,
): Promise<void> {
  for (let at = 0; at < rows.length; at += ROWS_TOGETHER) {
    if (at > 0) await nextTurn();
    transaction((db) => change(db, rows.slice(at, at + ROWS_TOGETHER)));
  }
}
