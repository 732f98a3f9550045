import { openSqlite } from "@tessary/desktop-agent";
import { errorMessage, isRecord } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import type { TextJob } from "../text-thread/text-job";
import type { TextThreads } from "../text-thread/text-threads";
import { rebuildFullText } from "./full-text-index";

const INDEXES = [
  {
    name: "entry_fts",
    damaged: "tessary entry_fts integrity-check failed — rebuilding FTS index",
    beyondRepair: "tessary entry_fts rebuild also failed - FTS index left degraded (tessary_entry data is intact)",
  },
  {
    name: "tessary_craft_fts",
    damaged: "tessary tessary_craft_fts integrity-check failed - rebuilding FTS index",
    beyondRepair:
      "tessary tessary_craft_fts rebuild also failed - FTS index left degraded (tessary_craft_entry data is intact)",
  },
];

/** What is wrong with each index; nothing where it is sound. */
function checkIndexes(db: Database): (string | undefined)[] {
  return INDEXES.map(({ name }) => {
    try {
      // As a question: the index's own command would lock the database against everybody who writes.
      const found = String(db.pragma(`integrity_check(${name})`, { simple: true }));
      return found === "ok" ? undefined : found;
    } catch (error) {
      return errorMessage(error);
    }
  });
}

/** Reads all of both indexes, which a long work makes large. */
export const checkFullTextJob: TextJob<string, (string | undefined)[]> = {
  name: "full-text check",
  *answers(file) {
    const db = openSqlite(file, { fileMustExist: true });
    let found: ReturnType<typeof checkIndexes>;
    try {
      found = checkIndexes(db);
    } finally {
      db.close();
    }
    // Last, since nobody asks for more than this one answer.
    yield found;
  },
};

/** A damaged index only makes the search poorer: the window does not wait for this, and nothing here fails. */
export async function repairFullText(
  { file, getDb }: { file: string; getDb(): Database },
  textThreads: Pick<TextThreads, "run">,
  log: Logger,
): Promise<void> {
  const found = await textThreads.run(checkFullTextJob, file).catch(() => checkIndexes(getDb()));
  rebuildDamaged(getDb, found, log);
}

/** A damaged index refuses questions, texts and the rows that hold them. Whoever meets it first has it repaired at once. */
export function repairIfDamaged<Result>(db: Database, log: Logger, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (!isRecord(error) || error.code !== "SQLITE_CORRUPT_VTAB") throw error;
    rebuildDamaged(() => db, checkIndexes(db), log);
    return work();
  }
}

function rebuildDamaged(getDb: () => Database, found: readonly (string | undefined)[], log: Logger): void {
  for (const [at, { name, damaged, beyondRepair }] of INDEXES.entries()) {
    if (found[at] === undefined) continue;
    log.warn({ err: found[at] }, damaged);
    try {
      rebuildFullText(getDb(), name);
    } catch (error) {
      log.warn({ err: errorMessage(error) }, beyondRepair);
    }
  }
}
