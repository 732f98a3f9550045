import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** The registry of project folders, and the tasks and image library of each project. */
export function createProjectTables(db: Database): void {
  db.transaction(createRegistry)(db);

  createTable(db, "tasks", {
    task_id: "TEXT PRIMARY KEY",
    project_id: "TEXT NOT NULL REFERENCES projects(project_id)",
    target_id: "TEXT",
    task_type: "TEXT NOT NULL",
    name: "TEXT NOT NULL",
    description: "TEXT NOT NULL",
    input_text: "TEXT NOT NULL",
    status: "TEXT NOT NULL CHECK(status IN ('queued','running','completed','failed'))",
    output_type: "TEXT",
    output_payload: "TEXT",
    result_summary: "TEXT",
    rationale: "TEXT NOT NULL DEFAULT ''",
    review_hint: "TEXT NOT NULL DEFAULT ''",
    retryable: "INTEGER NOT NULL DEFAULT 1",
    error_message: "TEXT",
    created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    started_at: "TEXT",
    finished_at: "TEXT",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  createTable(
    db,
    "task_asset_refs",
    { task_id: "TEXT NOT NULL REFERENCES tasks(task_id) ON DELETE CASCADE", asset_id: "TEXT NOT NULL" },
    "PRIMARY KEY (task_id, asset_id)",
  );
  createTable(
    db,
    "project_assets",
    {
      asset_id: "TEXT NOT NULL",
      project_id: "TEXT NOT NULL REFERENCES projects(project_id) ON DELETE CASCADE",
      asset_type: "TEXT NOT NULL",
      asset_name: "TEXT NOT NULL",
      asset_group: "TEXT NOT NULL DEFAULT ''",
      asset_status: "TEXT NOT NULL",
      // Relative to the project folder.
      relative_path: "TEXT NOT NULL DEFAULT ''",
      source_task_id: "TEXT",
      summary: "TEXT",
      // Raised each time the asset is written again.
      version: "INTEGER NOT NULL DEFAULT 1",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, asset_id)",
  );
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tasks_project_created ON tasks(project_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_tasks_project_status ON tasks(project_id, status, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_task_asset_refs_asset ON task_asset_refs(asset_id);
    CREATE INDEX IF NOT EXISTS idx_project_assets_type ON project_assets(project_id, asset_type, updated_at DESC);
  `);
}

function createRegistry(db: Database): void {
  const added = createTable(db, "projects", {
    project_id: "TEXT PRIMARY KEY",
    project_name: "TEXT NOT NULL",
    project_type: "TEXT NOT NULL CHECK(project_type IN ('novel','script'))",
    // The resolved project folder, or an archived key once another project took over the folder.
    local_fingerprint: "TEXT NOT NULL UNIQUE",
    project_path: "TEXT",
    cover_image: "TEXT",
    // The id that the project document gives itself. Another computer has the same numbers for other projects.
    document_id: "TEXT",
    last_opened_at: "TEXT",
    logline: "TEXT",
    genre: "TEXT",
    writing_style: "TEXT",
    // When the project was archived. A live project has none.
    deleted_at: "TEXT",
    // 1 until the project document holds the project id.
    identity_backfill_pending: "INTEGER NOT NULL DEFAULT 0",
    created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  if (added.includes("identity_backfill_pending")) {
    db.exec("UPDATE projects SET identity_backfill_pending = 1 WHERE deleted_at IS NULL");
  }
  if (added.includes("project_path")) {
    db.exec("UPDATE projects SET project_path = local_fingerprint WHERE project_path IS NULL");
  }
}
