import { existsSync, renameSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { openSqlite, renameWithRetry } from "@tessary/desktop-agent";
import type { Database } from "better-sqlite3";
import { unusedStampedPath } from "../../path-safety/free-name";
import { copyOf, damageMarkOf, mendedOf, readHeader, versionOfCopy } from "./copy-files";
import { keptTables } from "./kept-tables";
import { ALL_ROWS, isDamage, type RowRange, takeRows } from "./take-rows";

export interface MendingInput {
  file: string;
  /** It has lost its latest changes: the copy is newer. */
  isOutdated: boolean;
  /** Makes a new database with all tables. */
  create(file: string): Database;
}

/**
 * Puts a sound database in the place of a damaged one, with all rows that can still be read there and the others from the
 * copy. Answers where the damaged one lies now. A start that ends on the way is gone on with by the next.
 */
export function mendDatabase(input: MendingInput): string {
  const { file } = input;
  if (!existsSync(mendedOf(file))) makeMended(input);
  rmSync(damageMarkOf(file), { force: true });

  const damaged = unusedStampedPath((stamp) => `${file}.corrupt-${stamp}`);
  // The log first: the new database would take an old one for its own.
  const [, log = "", index = ""] = withLogs(file);
  if (existsSync(log)) renameSync(log, `${damaged}-wal`);
  rmSync(index, { force: true });
  if (existsSync(file)) renameSync(file, damaged);
  // The author is told where it lies.
  else writeFileSync(damaged, "");
  renameWithRetry(mendedOf(file), file);
  return damaged;
}

function makeMended({ file, isOutdated, create }: MendingInput): void {
  // What is done to read a damaged file can make it look sound.
  if (!isOutdated) writeFileSync(damageMarkOf(file), "");
  const unfinished = `${file}.mended`;
  const clearAway = () => {
    for (const path of withLogs(unfinished)) rmSync(path, { force: true });
  };
  clearAway();
  const db = create(unfinished);
  let isWhole = false;
  const sources = [...(isOutdated ? [] : [file]), copyOf(file)].flatMap((path) => openDamaged(path) ?? []);
  try {
    db.pragma("foreign_keys = OFF");
    db.transaction(() => {
      for (const table of keptTables(db)) {
        let missing: RowRange[] = [ALL_ROWS];
        for (const source of sources) missing = takeRows(db, source, table, missing);
      }
      // Their vectors are made anew.
      db.exec(`UPDATE tessary_craft_entry SET content_hash = NULL;
        UPDATE tessary_craft_card SET claim_model = NULL, claim_dim = NULL`);
      db.pragma(`user_version = ${versionOfCopy(file)}`);
    })();
    isWhole = true;
  } finally {
    for (const opened of [...sources, db]) opened.close();
    // The disk may be full.
    if (!isWhole) clearAway();
  }
  renameSync(unfinished, mendedOf(file));
}

/** Nothing when there is no file. Which parts of it can be read shows when they are. */
function openDamaged(file: string): Database | undefined {
  if (!existsSync(file)) return undefined;
  const { isDatabase, bytes } = readHeader(file);
  // Of a file that was cut off nothing could be read, not even what is there.
  if (isDatabase && statSync(file).size < bytes) truncateSync(file, bytes);
  const db = openSqlite(file, { readonly: true });
  try {
    db.pragma("cell_size_check = ON");
  } catch (error) {
    if (!isDamage(error)) throw error;
  }
  return db;
}

const withLogs = (file: string): string[] => [file, `${file}-wal`, `${file}-shm`];
