import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import type { TextThreads } from "../text-thread/text-threads";
import { checkpointJob } from "./checkpoint-job";
import {
  damageMarkOf,
  isLost,
  isPutThereSince,
  mendedOf,
  setCopyAside,
  versionOf,
  versionOfCopy,
} from "./kept-copy/copy-files";
import { mendDatabase } from "./kept-copy/mend-database";
import { isDamage } from "./kept-copy/take-rows";
import { repairIfDamaged } from "./repair-full-text";
import { initSchema } from "./schema";
import { loadSqliteVec } from "./vector-extension";

export interface DatabaseOptions {
  /** The system's own folder in the author's home. */
  dataHome: string;
  resourcesDir: string;
  log: Logger;
  /** Without them, or when none can be started, the one connection does their work. */
  textThreads?: Pick<TextThreads, "run">;
  /** Only for the one program that has the file open. Others hear that it is damaged. */
  mayMend?: boolean;
  /** Brings older rows up to date at each opening. What fails is tried again at the next one. */
  migrateRows?(db: Database): void;
}

/** The system's one database: registry, indexes and ledgers. */
export interface StoryDatabase {
  /** Where it lies. */
  file: string;
  /** Where its damaged forerunner lies, when this start has put a sound database in its place. */
  mendedFrom(): string | undefined;
  /**
   * The one connection, opened on first use. Every call on it is synchronous, so callers never interleave.
   *
   * Foreign keys are enforced, as the driver switches them on: a row that refers to another is written after it.
   */
  getDb(): Database;
  /**
   * Everything that `work` writes is stored as a whole, or not at all when it throws. `work` never waits, and runs a second
   * time when a damaged index has had to be repaired.
   */
  transaction<Result>(work: (db: Database) => Result): Result;
  /** The next `getDb` opens the file again. */
  closeDb(): void;
  /** For the end of the application. Work that is still under way fails, instead of opening the file once more. */
  closeForGood(): void;
  /** Ask before any statement on a vector table: without the extension there are none. */
  isSqliteVecAvailable(): boolean;
}

/** Of 4 KB each. A commit that leaves more than the second number behind does not wait for a thread that is free. */
const PAGES_PER_CHECKPOINT = 500;
const PAGES_WITHOUT_THREAD = 16_000;

export function createDatabase({
  dataHome,
  resourcesDir,
  log,
  textThreads,
  mayMend = false,
  migrateRows,
}: DatabaseOptions): StoryDatabase {
  let open: { db: Database; hasVectors: boolean } | undefined;
  let isClosedForGood = false;
  let mendedFrom: string | undefined;

  const file = join(dataHome, "data", "projects.db");

  const openDatabase = (path = file) => {
    mkdirSync(dirname(path), { recursive: true });
    const db = openSqlite(path);
    try {
      db.pragma("journal_mode = WAL");
      db.pragma(`wal_autocheckpoint = ${PAGES_WITHOUT_THREAD}`);
      const hasVectors = loadSqliteVec(db, resourcesDir, log);
      initSchema(db, hasVectors, log);
      try {
        migrateRows?.(db);
      } catch (error) {
        log.warn(
          { err: errorMessage(error) },
          "tessary_world_subject id migration threw at startup (skipped, retried next startup)",
        );
      }
      return { db, hasVectors };
    } catch (error) {
      db.close();
      throw error;
    }
  };

  const openSoundDatabase = () => {
    if (!mayMend) return openDatabase();
    let isOutdated = isLost(file);
    try {
      if (!isOutdated && ![damageMarkOf(file), mendedOf(file)].some(existsSync)) {
        const isBackup = isPutThereSince(file);
        const opened = openDatabase();
        isOutdated = versionOf(opened.db) < versionOfCopy(file);
        if (isOutdated && isBackup) {
          log.warn({ file }, "database is an older one that was put back - its newer copy is set aside");
          setCopyAside(file);
        }
        if (!isOutdated || isBackup) return opened;
        opened.db.close();
      }
    } catch (error) {
      if (!isDamage(error)) throw error;
    }
    log.error({ file, isOutdated }, "database is damaged - bringing its rows over into a new one");
    mendedFrom = mendDatabase({ file, isOutdated, create: (path) => openDatabase(path).db });
    return openDatabase();
  };

  const getDb = () => {
    if (isClosedForGood) throw new Error("The database is closed, as the application ends");
    open ??= openSoundDatabase();
    return open.db;
  };

  let isCheckpointPlanned = false;
  /**
   * Has changed pages moved from the log to their place. Left to itself the database does so at the end of a transaction,
   * and the whole application waits for the disk.
   */
  const planCheckpoint = () => {
    if (isCheckpointPlanned) return;
    isCheckpointPlanned = true;
    setImmediate(async () => {
      try {
        if (open && pagesInLog(open.db) >= PAGES_PER_CHECKPOINT) await checkpoint();
      } catch (error) {
        log.warn({ err: errorMessage(error) }, "database checkpoint failed - changes stay in its log");
      } finally {
        isCheckpointPlanned = false;
      }
    });
  };
  const checkpoint = async () => {
    const isDone = await textThreads?.run(checkpointJob, file).catch(() => undefined);
    if (!isDone) open?.db.pragma("wal_checkpoint(PASSIVE)");
  };

  const closeDb = () => {
    open?.db.close();
    open = undefined;
  };

  return {
    file,
    mendedFrom: () => mendedFrom,
    getDb,
    transaction(work) {
      const db = getDb();
      const result = repairIfDamaged(
        db,
        log,
        db.transaction(() => work(db)),
      );
      planCheckpoint();
      return result;
    },
    closeDb,
    closeForGood() {
      isClosedForGood = true;
      closeDb();
    },
    isSqliteVecAvailable: () => open?.hasVectors ?? false,
  };
}

function pagesInLog(db: Database): number {
  const [state] = db.pragma("wal_checkpoint(NOOP)") as { log: number; checkpointed: number }[];
  return state ? state.log - state.checkpointed : 0;
}
