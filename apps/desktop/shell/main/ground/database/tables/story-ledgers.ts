import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** What reading the chapters back has found: audits of arcs, feedback, and who appears where. */
export function createStoryLedgerTables(db: Database): void {
  createTable(
    db,
    "tessary_arc_summary",
    {
      project_id: "TEXT NOT NULL",
      arc_ref: "TEXT NOT NULL",
      arc_kind: "TEXT NOT NULL",
      audit_kind: "TEXT NOT NULL",
      from_episode_index: "INTEGER NOT NULL",
      to_episode_index: "INTEGER NOT NULL",
      // JSON.
      result: "TEXT NOT NULL",
      token_estimate: "INTEGER NOT NULL DEFAULT 0",
      produced_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, arc_ref, audit_kind, to_episode_index)",
  );
  createTable(
    db,
    "tessary_feedback_ledger",
    {
      project_id: "TEXT NOT NULL",
      episode_id: "TEXT NOT NULL",
      artifact_key: "TEXT NOT NULL",
      payload: "TEXT NOT NULL",
      produced_at: "TEXT NOT NULL",
    },
    "PRIMARY KEY (project_id, episode_id, artifact_key)",
  );
  createTable(
    db,
    "tessary_mention",
    {
      project_id: "TEXT NOT NULL",
      episode_id: "TEXT NOT NULL",
      entry_id: "TEXT NOT NULL",
      presence: "TEXT NOT NULL CHECK (presence IN ('present','mentioned'))",
      // The signs of an appearance, each 0 or 1: the declared cast, a change of whereabouts, the name in the text, the
      // plan of a scene.
      declared: "INTEGER NOT NULL DEFAULT 0",
      presence_shot: "INTEGER NOT NULL DEFAULT 0",
      coarse_hit: "INTEGER NOT NULL DEFAULT 0",
      plan_linked: "INTEGER NOT NULL DEFAULT 0",
      // How often the name occurs in the text.
      coarse_count: "INTEGER NOT NULL DEFAULT 0",
      state_changed: "INTEGER NOT NULL DEFAULT 0",
      // 'conservative': what could be kept after the chapter was edited.
      source: "TEXT NOT NULL CHECK (source IN ('full','conservative'))",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, episode_id, entry_id)",
  );
  createTable(
    db,
    "tessary_mention_signals",
    {
      project_id: "TEXT NOT NULL",
      episode_id: "TEXT NOT NULL",
      // A JSON list.
      signals: "TEXT NOT NULL",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (project_id, episode_id)",
  );
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_feedback_ledger_proj_ep ON tessary_feedback_ledger(project_id, episode_id);
    CREATE INDEX IF NOT EXISTS idx_mention_entry ON tessary_mention(project_id, entry_id);
  `);
}
