import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { Logger } from "../logging/process-logger";
import { initSchema } from "./schema";
import { loadSqliteVec } from "./vector-extension";

export interface DatabaseOptions {
  /** The system's own folder in the author's home. */
  dataHome: string;
  resourcesDir: string;
  log: Logger;
  /** Brings older rows up to date at each opening. What fails is tried again at the next one. */
  migrateRows?(db: Database): void;
}

/** The system's one database: registry, indexes and ledgers. */
export interface StoryDatabase {
  /** Where it lies. */
  file: string;
  /**
   * The one connection, opened on first use. Every call on it is synchronous, so callers never interleave.
   *
   * Foreign keys are enforced, as the driver switches them on: a row that refers to another is written after it.
   */
  getDb(): Database;
  /** Everything that `work` writes is stored as a whole, or not at all when it throws. `work` never waits. */
  transaction<Result>(work: (db: Database) => Result): Result;
  /** The next `getDb` opens the file again. */
  closeDb(): void;
  /** For the end of the application. Work that is still under way fails, instead of opening the file once more. */
  closeForGood(): void;
  /** Ask before any statement on a vector table: without the extension there are none. */
  isSqliteVecAvailable(): boolean;
}

/** Of 4 KB each. A commit that leaves more than the second number behind does not wait for the turn of its own. */
const PAGES_PER_CHECKPOINT = 500;
const PAGES_WITHOUT_TURN = 4000;

export function createDatabase({ dataHome, resourcesDir, log, migrateRows }: DatabaseOptions): StoryDatabase {
  let open: { db: Database; hasVectors: boolean } | undefined;
  let isClosedForGood = false;

  const file = join(dataHome, "data", "projects.db");

  const openDatabase = () => {
    mkdirSync(dirname(file), { recursive: true });
    const db = openSqlite(file);
    try {
      db.pragma("journal_mode = WAL");
      db.pragma(`wal_autocheckpoint = ${PAGES_WITHOUT_TURN}`);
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

  const getDb = () => {
    if (isClosedForGood) throw new Error("The database is closed, as the application ends");
    open ??= openDatabase();
    return open.db;
  };

  let isCheckpointPlanned = false;
  /**
   * Moves changed pages from the log to their place, in a turn of its own. Left to itself the database does so at the end of
   * a transaction, which then holds up the window twice as long.
   */
  const planCheckpoint = () => {
    if (isCheckpointPlanned) return;
    isCheckpointPlanned = true;
    setImmediate(() => {
      isCheckpointPlanned = false;
      try {
        if (open && pagesInLog(open.db) >= PAGES_PER_CHECKPOINT) open.db.pragma("wal_checkpoint(PASSIVE)");
      } catch (error) {
        log.warn({ err: errorMessage(error) }, "database checkpoint failed - changes stay in its log");
      }
    });
  };

  const closeDb = () => {
    open?.db.close();
    open = undefined;
  };

  return {
    file,
    getDb,
    transaction(work) {
      const db = getDb();
      const result = db.transaction(() => work(db))();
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
