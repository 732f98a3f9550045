import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** Craft cards with their vocabulary, how far each material is distilled, and the merges that wait for the author. */
export function createCraftKnowledgeTables(db: Database): void {
  createTable(db, "tessary_craft_card", {
    card_id: "TEXT PRIMARY KEY",
    // Always that of the card's term. Without a list of values here, a new category needs no new table.
    category: "TEXT NOT NULL",
    term_id: "TEXT NOT NULL",
    title: "TEXT NOT NULL",
    claim_json: "TEXT NOT NULL",
    tags_json: "TEXT NOT NULL DEFAULT '[]'",
    teachings_json: "TEXT NOT NULL",
    dispute: "INTEGER NOT NULL DEFAULT 0",
    status: "TEXT NOT NULL CHECK (status IN ('pending_review','verified','rejected'))",
    reject_reason: "TEXT",
    // From 0 to 1; only orders the review queue.
    confidence: "REAL NOT NULL",
    // Here and not only with the search entry, which just verified cards have.
    claim_model: "TEXT",
    claim_dim: "INTEGER",
    created_at: "TEXT NOT NULL",
    updated_at: "TEXT NOT NULL",
  });
  createTable(
    db,
    "tessary_craft_term",
    {
      term_id: "TEXT PRIMARY KEY",
      category: "TEXT NOT NULL",
      name: "TEXT NOT NULL",
      status: "TEXT NOT NULL CHECK (status IN ('active','pending','merged'))",
      merged_into: "TEXT",
      note: "TEXT",
    },
    "UNIQUE (category, name)",
  );
  createTable(db, "tessary_craft_distill", {
    material_id: "TEXT PRIMARY KEY",
    // Of the source: a change calls for a new distillation.
    content_hash: "TEXT NOT NULL",
    // Of the text made from it: a change calls for a review of the teachings.
    derived_hash: "TEXT NOT NULL",
    status: "TEXT NOT NULL CHECK (status IN ('pending','running','done','failed','material-deleted'))",
    stats_json: "TEXT NOT NULL",
    phase: "TEXT",
    error: "TEXT",
    distilled_at: "TEXT",
    // What the next run makes up for.
    rest_json: "TEXT",
  });
  createTable(db, "tessary_craft_merge_review", {
    review_id: "TEXT PRIMARY KEY",
    new_claim_json: "TEXT NOT NULL",
    existing_card_id: "TEXT NOT NULL",
    similarity: "REAL NOT NULL",
    // NULL: nobody judged whether the two claims disagree.
    dispute_hint_json: "TEXT",
    // NULL while the review is open.
    resolution_json: "TEXT",
    created_at: "TEXT NOT NULL",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_craft_card_queue ON tessary_craft_card(status, confidence);
    CREATE INDEX IF NOT EXISTS idx_tessary_craft_card_term ON tessary_craft_card(term_id);
    CREATE INDEX IF NOT EXISTS idx_tessary_craft_merge_review_open
      ON tessary_craft_merge_review(created_at) WHERE resolution_json IS NULL;
  `);
}
