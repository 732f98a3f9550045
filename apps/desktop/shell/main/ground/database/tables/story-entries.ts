import type { Database } from "better-sqlite3";
import type { Logger } from "../../logging/process-logger";
import { createTable } from "../create-table";
import { createFullTextIndex } from "../full-text-index";
import { createVectorTable, type VectorTable } from "../vector-tables";

export const ENTRY_VECTORS: VectorTable = {
  name: "entry_vec",
  entries: "tessary_entry",
  columns: [
    // Vectors of one project are stored, and searched, together.
    "project_id TEXT partition key",
    "entry_id TEXT",
    "entry_type TEXT",
    "source_kind TEXT",
    "vector_kind TEXT",
    "status TEXT",
    "visibility TEXT",
  ],
  signs: ["vector_id", "status TEXT", "visibility TEXT"],
};

/** What the story search finds: setting documents, cards, chapter passages and summaries, the project's materials. */
export function createStoryEntryTables(db: Database, hasVectors: boolean, log: Logger): void {
  createTable(db, "tessary_entry", {
    entry_id: "TEXT PRIMARY KEY",
    project_id: "TEXT NOT NULL",
    entry_type: "TEXT NOT NULL",
    // Which index wrote the row.
    source_kind: "TEXT NOT NULL DEFAULT 'asset_card'",
    name: "TEXT NOT NULL",
    body_text: "TEXT NOT NULL",
    visibility: "TEXT NOT NULL DEFAULT 'known'",
    // Written once all vectors of the entry are stored. NULL: the entry waits for its embedding.
    content_hash: "TEXT",
    model: "TEXT",
    dim: "INTEGER",
    summary_text: "TEXT",
    summary_source: "TEXT",
    summary_hash: "TEXT",
    status: "TEXT",
    // From here on NULL for everything but passages. Ends are exclusive; paragraphs count from 0.
    chapter_id: "TEXT",
    chapter_index: "INTEGER",
    char_start: "INTEGER",
    char_end: "INTEGER",
    para_start: "INTEGER",
    para_end: "INTEGER",
    // The passage with the synopsis of its chapter before it, as it is searched and embedded.
    index_text: "TEXT",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_entry_project_type ON tessary_entry(project_id, entry_type);
    CREATE INDEX IF NOT EXISTS idx_tessary_entry_chapter ON tessary_entry(project_id, chapter_id);
    CREATE INDEX IF NOT EXISTS idx_tessary_entry_source
      ON tessary_entry(project_id, source_kind, chapter_id, entry_id);
    CREATE INDEX IF NOT EXISTS idx_tessary_entry_model ON tessary_entry(project_id, model, source_kind);
    CREATE INDEX IF NOT EXISTS idx_tessary_entry_pending ON tessary_entry(project_id, source_kind)
      WHERE content_hash IS NULL;
  `);

  const fullText = {
    name: "entry_fts",
    content: "tessary_entry",
    id: "entry_id",
    searched: ["name", "body_text", "index_text"],
  };
  if (createFullTextIndex(db, fullText)) {
    log.info(
      "tessary entry_fts: pre-8.3 structure (no index_text column) dropped, recreated and rebuilt from tessary_entry",
    );
  }
  if (hasVectors && createVectorTable(db, ENTRY_VECTORS, log)) {
    log.info(
      "tessary entry_vec: pre-8.7/pre-8.3 structure dropped and recreated (multi-vector + status/visibility metadata; vectors re-embed on next reindex)",
    );
  }
}
