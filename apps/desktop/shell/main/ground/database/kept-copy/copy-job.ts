import { closeSync, fsyncSync, openSync, rmSync, statfsSync, statSync } from "node:fs";
import { openSqlite, renameWithRetry } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { TextJob } from "../../text-thread/text-job";
import { storedStatement } from "../create-table";
import { copyOf } from "./copy-files";
import { columnsOf, keptTables } from "./kept-tables";
import { isDamage } from "./take-rows";

/** For what the author saves meanwhile. */
const ROOM_LEFT_BYTES = 100 * 1024 * 1024;

export interface CopyInput {
  file: string;
  /** Also of what the search finds, which is most of the file. */
  withCheckOfAll: boolean;
}

/**
 * Looks for damage in the database, and puts a copy of all that exists nowhere else beside it. Answers at each table; the
 * first answer that says something names the damage, and then the former copy stays.
 */
export const copyDatabaseJob: TextJob<CopyInput, string | undefined> = {
  name: "database copy",
  isLight: true,
  *answers({ file, withCheckOfAll }) {
    const unfinished = `${copyOf(file)}.new`;
    rmSync(unfinished, { force: true });
    const story = openSqlite(file, { fileMustExist: true });
    const copy = openSqlite(unfinished);
    let isWhole = false;
    try {
      const kept = keptTables(story);
      const stored = story.prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table' AND rootpage > 0");
      for (const table of withCheckOfAll ? stored.pluck().all() : kept.map(({ name }) => name)) {
        const damage = damageIn(story, table);
        yield damage;
        if (damage) return;
      }

      assertRoomFor(file);
      // Nobody reads it before it is complete.
      copy.pragma("journal_mode = OFF");
      copy.pragma("synchronous = OFF");
      copy.pragma("foreign_keys = OFF");
      copy.pragma("ignore_check_constraints = ON");
      copy.prepare("ATTACH ? AS story").run(file);
      copy.exec("BEGIN");
      for (const { name, condition } of kept) {
        const columns = ["rowid", ...columnsOf(story, name)].join(", ");
        copy.exec(`${storedStatement(story, name)};
          INSERT INTO main.${name} (${columns}) SELECT ${columns} FROM story.${name} WHERE ${condition}`);
        yield undefined;
      }
      copy.pragma(`main.user_version = ${copy.pragma("story.user_version", { simple: true })}`);
      copy.exec("COMMIT");
      isWhole = true;
    } catch (error) {
      if (!isDamage(error)) throw error;
      yield errorMessage(error);
      return;
    } finally {
      story.close();
      copy.close();
      // Half a copy takes room on a disk that may be full.
      if (!isWhole) rmSync(unfinished, { force: true });
    }
    const descriptor = openSync(unfinished, "r+");
    fsyncSync(descriptor);
    closeSync(descriptor);
    renameWithRetry(unfinished, copyOf(file));
  },
};

/** A row that an earlier version stored against today's rules is no damage, and a new database would not take it. */
const OLD_ROW = /^(NULL value|CHECK constraint failed) in /;

function damageIn(db: Database, table: string): string | undefined {
  const found = db.pragma(`quick_check(${table})`) as { quick_check: string }[];
  return found.map((row) => row.quick_check).find((text) => text !== "ok" && !OLD_ROW.test(text));
}

function assertRoomFor(file: string): void {
  const { bavail, bsize } = statfsSync(file);
  if (bavail * bsize < statSync(file).size + ROOM_LEFT_BYTES) throw new Error("ENOSPC: Too little room for a copy");
}
