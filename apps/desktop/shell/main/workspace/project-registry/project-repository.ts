import type { ProjectType } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteKnowledge } from "../../ground/database/project-knowledge";
import { withoutNulls } from "../../ground/database/without-nulls";

/** A project folder as this machine knows it. */
export interface ProjectRecord {
  /** Keys the project's rows in every table, and never changes. */
  projectId: string;
  name: string;
  type: ProjectType;
  /** The resolved project folder. A registration that lost its folder to another one has an archived key instead. */
  localFingerprint: string;
  path: string;
  coverImage?: string;
  /** What the project document calls itself, once it has been read. */
  documentId?: string;
  lastOpenedAt?: string;
  logline?: string;
  genre?: string;
  writingStyle?: string;
  /** When the registration was archived. A live one has none. */
  deletedAt?: string;
  /** The project document has yet to receive the project id. */
  identityBackfillPending: boolean;
  createdAt: string;
  updatedAt: string;
}

/** The project id is the one that the folder's project document carries. */
export type ProjectRegistration = Pick<ProjectRecord, "name" | "type" | "localFingerprint"> &
  Partial<Pick<ProjectRecord, "projectId" | "path" | "coverImage" | "logline" | "genre" | "writingStyle">>;

export type ProjectRepository = ReturnType<typeof createProjectRepository>;

/** The one list of the projects on this machine. Folders are compared as texts, so callers pass resolved paths. */
export function createProjectRepository({ getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">) {
  /** Finds archived projects too. */
  const getProject = (localFingerprint: string) => findProject(getDb(), "local_fingerprint = ?", localFingerprint);

  return {
    getProject,

    /** Finds archived projects too. */
    getProjectById: (projectId: string) => findProject(getDb(), "project_id = ?", projectId),

    /** The live projects, the one opened last first. */
    listProjects: () =>
      getDb()
        .prepare<[], ProjectRow>(
          `SELECT ${RECORD_FIELDS} FROM projects
           WHERE deleted_at IS NULL ORDER BY COALESCE(last_opened_at, updated_at) DESC`,
        )
        .all()
        .map(rowToRecord),

    /**
     * A folder keeps its identity as long as it is registered with the id it has. Otherwise its registration is
     * archived, and the folder gets the archived identity that the given id names, or a new one.
     */
    ensureProject: (input: ProjectRegistration): ProjectRecord =>
      transaction((db) => {
        const atFolder = findProject(db, "local_fingerprint = ?", input.localFingerprint);
        if (atFolder && atFolder.projectId === input.projectId) return renew(db, atFolder, input);
        if (atFolder) setAside(db, atFolder);
        const archived =
          input.projectId && findProject(db, "project_id = ? AND deleted_at IS NOT NULL", input.projectId);
        return archived ? renew(db, archived, input) : register(db, input);
      }),

    renameProject(localFingerprint: string, name: string): ProjectRecord | undefined {
      const row = getDb()
        .prepare<[string, string], ProjectRow>(
          `UPDATE projects SET project_name = ?, updated_at = datetime('now')
           WHERE local_fingerprint = ? RETURNING ${RECORD_FIELDS}`,
        )
        .get(name, localFingerprint);
      return row && rowToRecord(row);
    },

    /** Marks the project as opened now. A cover of null takes the cover away; without one it stays. */
    touchProject({ localFingerprint, coverImage }: { localFingerprint: string; coverImage?: string | null }): void {
      const cover = coverImage === undefined ? "" : ", cover_image = @coverImage";
      getDb()
        .prepare(`UPDATE projects SET last_opened_at = @now${cover} WHERE local_fingerprint = @localFingerprint`)
        .run({ localFingerprint, coverImage, now: new Date().toISOString() });
    },

    /** To be called once the project document holds the id. Answers whether that was still pending. */
    completeProjectIdentityBackfill: (localFingerprint: string, projectId: string): boolean =>
      getDb()
        .prepare(
          `UPDATE projects SET identity_backfill_pending = 0, updated_at = datetime('now')
           WHERE local_fingerprint = ? AND project_id = ? AND identity_backfill_pending = 1`,
        )
        .run(localFingerprint, projectId).changes > 0,

    noteDocument(localFingerprint: string, documentId: string): void {
      getDb()
        .prepare("UPDATE projects SET document_id = ? WHERE local_fingerprint = ?")
        .run(documentId, localFingerprint);
    },

    /** Takes the project off the list and keeps its identity. Answers false when the folder has no live project. */
    archiveProject: (localFingerprint: string): boolean =>
      getDb()
        .prepare(
          `UPDATE projects SET deleted_at = datetime('now'), updated_at = datetime('now')
           WHERE local_fingerprint = ? AND deleted_at IS NULL`,
        )
        .run(localFingerprint).changes > 0,

    /**
     * Forgets the project with all that is known of it: the next one may get its number. Answers false when the folder has
     * none.
     */
    purgeProject: (localFingerprint: string): boolean =>
      transaction((db) => {
        const project = findProject(db, "local_fingerprint = ?", localFingerprint);
        if (!project) return false;
        deleteKnowledge(db, project.projectId);
        for (const rows of [
          "task_asset_refs WHERE task_id IN (SELECT task_id FROM tasks WHERE project_id = ?)",
          "tasks WHERE project_id = ?",
          "tessary_material WHERE project_id = ?",
          "projects WHERE project_id = ?",
        ]) {
          db.prepare(`DELETE FROM ${rows}`).run(project.projectId);
        }
        return true;
      }),
  };
}

/** Frees the project's folder for another identity. */
function setAside(db: Database, { projectId }: ProjectRecord): void {
  db.prepare(
    `UPDATE projects SET local_fingerprint = ?, deleted_at = COALESCE(deleted_at, datetime('now')),
       updated_at = datetime('now')
     WHERE project_id = ?`,
  ).run(`__archived__:${projectId}:${Date.now()}`, projectId);
}

function renew(db: Database, { projectId }: ProjectRecord, input: ProjectRegistration): ProjectRecord {
  const { name, type, localFingerprint, path, coverImage } = input;
  const row = db
    .prepare(
      `UPDATE projects SET project_name = @name, project_type = @type, local_fingerprint = @localFingerprint,
         project_path = COALESCE(@path, project_path, @localFingerprint),
         cover_image = COALESCE(@coverImage, cover_image), deleted_at = NULL, updated_at = datetime('now')
       WHERE project_id = @projectId RETURNING ${RECORD_FIELDS}`,
    )
    .get({ projectId, name, type, localFingerprint, path, coverImage });
  // The row was found in the same transaction.
  return rowToRecord(row as ProjectRow);
}

function register(db: Database, input: ProjectRegistration): ProjectRecord {
  const { name, type, localFingerprint, path = localFingerprint, coverImage, logline, genre, writingStyle } = input;
  const given = { name, type, localFingerprint, path, coverImage, logline, genre, writingStyle };
  const projectId = nextProjectId(db);
  const now = new Date().toISOString();
  db.prepare(
    `INSERT INTO projects (project_id, project_name, project_type, local_fingerprint, project_path, cover_image,
       last_opened_at, logline, genre, writing_style)
     VALUES (@projectId, @name, @type, @localFingerprint, @path, @coverImage, @now, @logline, @genre, @writingStyle)`,
  ).run({ ...given, projectId, now });
  return {
    ...given,
    projectId,
    lastOpenedAt: now,
    identityBackfillPending: false,
    createdAt: now,
    updatedAt: now,
  };
}

/** One above the highest so far. Archived projects count, since their identity can come back. */
function nextProjectId(db: Database): string {
  // As a number: the text "100000" would stand before "99999".
  const highest = db.prepare<[], number | null>("SELECT MAX(CAST(project_id AS INTEGER)) FROM projects").pluck().get();
  return String((highest ?? 0) + 1).padStart(5, "0");
}

const RECORD_FIELDS = `
  project_id AS projectId, project_name AS name, project_type AS type, local_fingerprint AS localFingerprint,
  COALESCE(project_path, local_fingerprint) AS path, cover_image AS coverImage, document_id AS documentId,
  last_opened_at AS lastOpenedAt, logline, genre, writing_style AS writingStyle, deleted_at AS deletedAt,
  identity_backfill_pending AS identityBackfillPending, created_at AS createdAt, updated_at AS updatedAt`;

/** Holds null where the record has no field. */
type ProjectRow = Omit<ProjectRecord, "identityBackfillPending"> & { identityBackfillPending: number };

function findProject(db: Database, condition: string, value: string): ProjectRecord | undefined {
  const row = db.prepare<[string], ProjectRow>(`SELECT ${RECORD_FIELDS} FROM projects WHERE ${condition}`).get(value);
  return row && rowToRecord(row);
}

function rowToRecord(row: ProjectRow): ProjectRecord {
  return { ...withoutNulls(row), identityBackfillPending: row.identityBackfillPending === 1 };
}
