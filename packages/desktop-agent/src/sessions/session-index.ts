import { existsSync, lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { AgentSession, SessionListEntry } from "@tessary/shared-contracts";
import { errorMessage, parseJson, textsIn } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { openSqlite } from "../files/open-sqlite";
import { logger } from "../runs/logger";
import { makeSessionsFolder, sessionsFolder } from "./session-files";
import { deriveTitle } from "./session-record";

const SESSIONS_TABLE = `CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY,
  title TEXT NOT NULL DEFAULT '',
  agent_name TEXT NOT NULL,
  project_path TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'idle',
  parent_id TEXT,
  session_role TEXT,
  branch_from_message_id TEXT,
  children_json TEXT NOT NULL DEFAULT '[]',
  message_count INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
)`;

/** Columns that the first indexes lacked. */
const LATER_COLUMNS = {
  parent_id: "TEXT",
  session_role: "TEXT",
  branch_from_message_id: "TEXT",
  children_json: "TEXT NOT NULL DEFAULT '[]'",
};

const SAVE_SESSION = `INSERT OR REPLACE INTO sessions
  (id, title, agent_name, project_path, status, parent_id, session_role, branch_from_message_id, children_json,
   message_count, created_at, updated_at)
  VALUES (@id, @title, @agentName, @projectPath, @status, @parentId, @sessionRole, @branchFromMessageId, @childrenJson,
   @messageCount, @createdAt, @updatedAt)`;

const LIST_SESSIONS = `SELECT id, title, agent_name AS agentName, project_path AS projectPath, status,
  parent_id AS parentId, session_role AS sessionRole, branch_from_message_id AS branchFromMessageId,
  children_json AS childrenJson, message_count AS messageCount, created_at AS createdAt, updated_at AS updatedAt
  FROM sessions ORDER BY updated_at DESC`;

/**
 * A database in each project that lists its sessions without reading their files. It only ever repeats what the files
 * say: where it cannot be used, the files alone do.
 */
export interface SessionIndex {
  save(session: AgentSession): void;
  remove(projectPath: string, sessionId: string): void;
  /** The last changed first; undefined without an index. */
  list(projectPath: string): SessionListEntry[] | undefined;
  /** Lets go of the file, which some systems neither move nor delete while it is open. */
  close(projectPath: string): void;
}

/** `unlistedSessions` reads the stored sessions whose ids are not among those given. */
export function createSessionIndex(
  unlistedSessions: (projectPath: string, listed: ReadonlySet<string>) => Iterable<AgentSession>,
): SessionIndex {
  const dbCache = new Map<string, Database>();
  /** Index files that could not be opened. Trying each time would slow down every message of their projects. */
  const unusable = new Set<string>();

  const close = (projectPath: string) => {
    const file = indexFile(projectPath);
    dbCache.get(file)?.close();
    dbCache.delete(file);
    unusable.delete(file);
  };

  const getDb = (projectPath: string): Database | undefined => {
    const file = indexFile(projectPath);
    if (unusable.has(file) || !existsSync(projectPath)) return undefined;
    // The project was deleted, and perhaps another one made in its place.
    if (!existsSync(file)) close(projectPath);
    const opened = dbCache.get(file);
    if (opened) return opened;
    try {
      makeSessionsFolder(projectPath);
      const db = openOrRenewIndex(file);
      dbCache.set(file, db);
      attempt("completed", { projectPath }, () => addUnlistedSessions(db, projectPath));
      return db;
    } catch (error) {
      unusable.add(file);
      logger.warn({ file, err: errorMessage(error) }, "session index unavailable, listing sessions by their files");
      return undefined;
    }
  };

  /** Sessions of a time when the index was lost or could not be written would otherwise never show again. */
  const addUnlistedSessions = (db: Database, projectPath: string) => {
    const listed = new Set(db.prepare<[], string>("SELECT id FROM sessions").pluck().all());
    for (const session of unlistedSessions(projectPath, listed)) saveRow(db, session);
  };

  return {
    close,
    save(session) {
      attempt("written", { sessionId: session.id }, () => {
        const db = getDb(session.projectPath);
        if (db) saveRow(db, session);
      });
    },
    remove(projectPath, sessionId) {
      attempt("written", { sessionId }, () => {
        getDb(projectPath)?.prepare("DELETE FROM sessions WHERE id = ?").run(sessionId);
      });
    },
    list(projectPath) {
      // Asking for the sessions of a project that is gone must not bring its folder back.
      if (!existsSync(sessionsFolder(projectPath))) return [];
      const db = getDb(projectPath);
      if (!db) return undefined;
      try {
        const rows = db.prepare<[], Omit<SessionListEntry, "children"> & { childrenJson: string }>(LIST_SESSIONS).all();
        // The project may have moved since a row was written.
        return rows.map((row) => ({ ...row, projectPath, children: textsIn(parseJson(row.childrenJson)) }));
      } catch (error) {
        logger.warn({ projectPath, err: errorMessage(error) }, "session index could not be read");
        return [];
      }
    },
  };
}

function indexFile(projectPath: string): string {
  return join(sessionsFolder(projectPath), "index.db");
}

/** What is in a damaged index also stands in the session files. */
function openOrRenewIndex(file: string): Database {
  // In a received project it could lead to any database of the author's.
  if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) rmSync(file);
  let damage: string;
  try {
    const db = openIndex(file);
    damage = String(db.pragma("quick_check(1)", { simple: true }));
    if (damage === "ok") return db;
    db.close();
  } catch (error) {
    const { code = "" } = error as NodeJS.ErrnoException;
    if (!["SQLITE_NOTADB", "SQLITE_CORRUPT"].includes(code)) throw error;
    damage = errorMessage(error);
  }
  logger.warn({ file, err: damage }, "session index damaged, reading the sessions again");
  for (const ending of ["", "-wal", "-shm"]) rmSync(file + ending, { force: true });
  return openIndex(file);
}

function openIndex(file: string): Database {
  const db = openSqlite(file);
  try {
    db.pragma("journal_mode = WAL");
    db.pragma("synchronous = NORMAL");
    db.exec(SESSIONS_TABLE);
    ensureSessionTableSchema(db);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

function ensureSessionTableSchema(db: Database): void {
  const present = new Set(db.prepare<[], string>("SELECT name FROM pragma_table_info('sessions')").pluck().all());
  for (const [column, type] of Object.entries(LATER_COLUMNS)) {
    if (!present.has(column)) db.exec(`ALTER TABLE sessions ADD COLUMN ${column} ${type}`);
  }
}

function saveRow(db: Database, session: AgentSession): void {
  const { id, agentName, projectPath, status, children, messages, createdAt, updatedAt } = session;
  db.prepare(SAVE_SESSION).run({
    id,
    title: deriveTitle(session),
    agentName,
    projectPath,
    status,
    parentId: session.parentId ?? null,
    sessionRole: session.sessionRole ?? null,
    branchFromMessageId: session.branchFromMessageId ?? null,
    childrenJson: JSON.stringify(children),
    messageCount: messages.length,
    createdAt,
    updatedAt,
  });
}

/** The files hold the truth: a failing index never keeps a session from being stored or deleted. */
function attempt(done: string, subject: object, work: () => void): void {
  try {
    work();
  } catch (error) {
    logger.warn({ ...subject, err: errorMessage(error) }, `session index could not be ${done}`);
  }
}
