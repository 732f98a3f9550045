import type { Database } from "better-sqlite3";
import type { Logger } from "../../logging/process-logger";
import { createTable } from "../create-table";
import { createFullTextIndex } from "../full-text-index";
import { createVectorTable, type VectorTable } from "../vector-tables";

export const CRAFT_VECTORS: VectorTable = {
  name: "tessary_craft_vec",
  entries: "tessary_craft_entry",
  // The few claims of cards are compared often, and the passages of novels are many.
  columns: ["vector_kind TEXT partition key", "craft_id TEXT", "craft_type TEXT", "source_kind TEXT"],
  signs: ["vector_id"],
};

/** What the search for writing craft finds, in all projects alike: craft documents, craft cards, global materials. */
export function createCraftEntryTables(db: Database, hasVectors: boolean, log: Logger): void {
  createTable(db, "tessary_craft_entry", {
    craft_id: "TEXT PRIMARY KEY",
    craft_type: "TEXT NOT NULL",
    source_kind: "TEXT NOT NULL DEFAULT 'craft_md'",
    name: "TEXT NOT NULL",
    body_text: "TEXT NOT NULL",
    // A JSON list.
    tags: "TEXT",
    source: "TEXT",
    // Written once all vectors of the entry are stored. NULL: the entry waits for its embedding.
    content_hash: "TEXT",
    model: "TEXT",
    dim: "INTEGER",
    summary_text: "TEXT",
    summary_source: "TEXT",
    summary_hash: "TEXT",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  db.exec("CREATE INDEX IF NOT EXISTS idx_tessary_craft_entry_type ON tessary_craft_entry(craft_type)");

  createFullTextIndex(db, {
    name: "tessary_craft_fts",
    content: "tessary_craft_entry",
    id: "craft_id",
    searched: ["name", "body_text"],
  });
  if (hasVectors && createVectorTable(db, CRAFT_VECTORS, log)) {
    log.info(
      "tessary tessary_craft_vec: pre-8.7 single-vector structure dropped and recreated as multi-vector (vectors re-embed on next reindex)",
    );
  }
}
