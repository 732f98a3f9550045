import { setImmediate as nextTurn } from "node:timers/promises";
import { batchesOf } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";

/** With their words and vectors they take a few milliseconds, and up to 40 when the index of the words is put in order. */
const ROWS_TOGETHER = 8;

/** Changes many rows in short transactions, so that the author's next click does not wait for all of them. */
export async function inPortions<Row>(
  { transaction }: Pick<StoryDatabase, "transaction">,
  rows: readonly Row[],
  change: (db: Database, portion: readonly Row[]) => void,
): Promise<void> {
  for (const [at, portion] of batchesOf(rows, ROWS_TOGETHER).entries()) {
    if (at > 0) {
      // The database may take one turn to put away what it has written.
      await nextTurn();
      await nextTurn();
    }
    transaction((db) => change(db, portion));
  }
}
