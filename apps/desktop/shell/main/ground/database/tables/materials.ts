import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** Of a row of the register. One damaged list would otherwise fail the whole query. */
export const CHAPTER_COUNT = "iif(json_valid(chapters_json), json_array_length(chapters_json), 0)";

const COLUMNS = {
  material_id: "TEXT PRIMARY KEY",
  // 'project' or 'global'; a global material has no project.
  scope: "TEXT NOT NULL",
  project_id: "TEXT",
  // Chooses how the text is cut into passages.
  kind: "TEXT NOT NULL DEFAULT 'prose'",
  name: "TEXT NOT NULL",
  source_path: "TEXT NOT NULL",
  format: "TEXT NOT NULL",
  provenance_json: "TEXT NOT NULL",
  quality_json: "TEXT NOT NULL",
  chapters_json: "TEXT NOT NULL",
  chunk_spans_json: "TEXT NOT NULL DEFAULT '[]'",
  content_hash: "TEXT NOT NULL",
  // Of the extracted text.
  char_count: "INTEGER NOT NULL",
  status: "TEXT NOT NULL DEFAULT 'pending'",
  updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
};

/** The register of reference materials, of single projects and of all. */
export function createMaterialTables(db: Database): void {
  createTable(db, "tessary_material", COLUMNS);
  // Those whose source is away, with what the author has said of them.
  createTable(db, "tessary_missing_material", COLUMNS);
  db.exec("CREATE UNIQUE INDEX IF NOT EXISTS idx_tessary_material_scope_path ON tessary_material(scope, source_path)");
  // Lists would otherwise read through all chapters and passages to reach what stands behind them.
  db.exec(`CREATE INDEX IF NOT EXISTS idx_tessary_material_summary
    ON tessary_material(scope, project_id, source_path, content_hash, status, ${CHAPTER_COUNT})`);
}
