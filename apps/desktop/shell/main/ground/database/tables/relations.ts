import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** Edges between the entries of a project, and its foreshadowing promises. */
export function createRelationTables(db: Database): void {
  createTable(db, "tessary_relation", {
    relation_id: "TEXT PRIMARY KEY",
    project_id: "TEXT NOT NULL",
    src_entry_id: "TEXT NOT NULL",
    tgt_entry_id: "TEXT NOT NULL",
    relation_type: "TEXT NOT NULL",
    polarity: "TEXT",
    visibility: "TEXT",
    strength: "REAL",
    // A JSON list.
    source_refs: "TEXT",
    // The relationship graph or the links of setting documents. Each rewrites only its own rows.
    source: "TEXT NOT NULL DEFAULT 'graph'",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  createTable(
    db,
    "relation_type",
    {
      project_id: "TEXT NOT NULL",
      key: "TEXT NOT NULL",
      name: "TEXT",
      is_system: "INTEGER NOT NULL DEFAULT 0",
      inverse_label: "TEXT",
    },
    "PRIMARY KEY (project_id, key)",
  );
  createTable(db, "tessary_foreshadow", {
    foreshadow_id: "TEXT PRIMARY KEY",
    project_id: "TEXT NOT NULL",
    title: "TEXT NOT NULL",
    summary: "TEXT NOT NULL",
    status: "TEXT NOT NULL",
    category: "TEXT",
    importance: "REAL",
    entry_id: "TEXT",
    // The scenes of the first planting and the first payoff.
    plant_ref: "TEXT",
    resolve_ref: "TEXT",
    deadline_episode_id: "TEXT",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_relation_src ON tessary_relation(project_id, src_entry_id, relation_type);
    CREATE INDEX IF NOT EXISTS idx_tessary_relation_tgt ON tessary_relation(project_id, tgt_entry_id, relation_type);
    CREATE INDEX IF NOT EXISTS idx_tessary_foreshadow_status ON tessary_foreshadow(project_id, status);
  `);
}
