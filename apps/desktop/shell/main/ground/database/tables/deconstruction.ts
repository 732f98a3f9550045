/*
 * Lays out the tables in two families. Rows keyed by `job_id` belong to one job, while those keyed
 * by `material_ref` and `derived_hash` can serve several jobs on the same text. No table declares
 * a foreign key, so SQLite neither checks these links nor removes dependent rows along with a job.
 * The indexes come last because they need their tables.
 */
import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/**
 * The jobs that take a reference novel apart, how far each has come, and what they found. Facts, entities and dictionary
 * belong to the text and are shared by all its jobs; `derived_hash` names the text that they were read from.
 */
export function createDeconstructionTables(db: Database): void {
  // The CHECK lists reject any other value, so a new tier or status must be added here before code
  // can write it. The default of `updated_at` fills in on insert only; an update has to set it
  // itself.
  createTable(db, "tessary_decon_job", {
    job_id: "TEXT PRIMARY KEY",
    material_ref: "TEXT NOT NULL",
    tier: "TEXT NOT NULL CHECK (tier IN ('coarse','fine','deep'))",
    dimensions_json: "TEXT NOT NULL DEFAULT '[]'",
    status:
      "TEXT NOT NULL CHECK (status IN ('pending','running','paused','done','failed','capped','stale','cancelled'))",
    budget_json: "TEXT NOT NULL",
    cost_json: "TEXT NOT NULL",
    // Of the source when the job was made: it goes on with no other.
    material_content_hash: "TEXT NOT NULL",
    derived_hash: "TEXT NOT NULL",
    error: "TEXT",
    created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
  });
  // One row for each unit of a pass, so progress is kept unit by unit. SQLite lets NULL into such
  // a composite key, hence NOT NULL on each of its columns.
  createTable(
    db,
    "tessary_decon_pass_state",
    {
      job_id: "TEXT NOT NULL",
      pass: "TEXT NOT NULL",
      unit: "TEXT NOT NULL",
      status: "TEXT NOT NULL CHECK (status IN ('pending','running','done','failed','capped'))",
      // Where the product lies, and its hash, which is compared when the job resumes.
      output_ref: "TEXT",
      output_hash: "TEXT",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (job_id, pass, unit)",
  );
  // With the hash in the key, the facts of a changed text stand beside the older ones instead of
  // colliding with them.
  createTable(
    db,
    "tessary_decon_facts",
    {
      material_ref: "TEXT NOT NULL",
      derived_hash: "TEXT NOT NULL",
      chapter_index: "INTEGER NOT NULL",
      facts_json: "TEXT NOT NULL",
    },
    "PRIMARY KEY (material_ref, derived_hash, chapter_index)",
  );
  // The type is not in the key: within one text, a person and a place cannot both be stored under
  // the same canonical name.
  createTable(
    db,
    "tessary_decon_entity",
    {
      material_ref: "TEXT NOT NULL",
      derived_hash: "TEXT NOT NULL",
      canonical_name: "TEXT NOT NULL",
      type: "TEXT NOT NULL CHECK (type IN ('person','place','item','organization','concept'))",
      aliases_json: "TEXT NOT NULL DEFAULT '[]'",
      mentions_json: "TEXT NOT NULL DEFAULT '[]'",
      // How the entity was filtered, merged and typed.
      audit_json: "TEXT NOT NULL DEFAULT '{}'",
    },
    "PRIMARY KEY (material_ref, derived_hash, canonical_name)",
  );
  createTable(
    db,
    "tessary_decon_dictionary",
    { material_ref: "TEXT NOT NULL", derived_hash: "TEXT NOT NULL", entries_json: "TEXT NOT NULL" },
    "PRIMARY KEY (material_ref, derived_hash)",
  );
  // Here the domain is in the key, so one job can hold the same name under both 'world' and
  // 'character'.
  createTable(
    db,
    "tessary_canon_entry",
    {
      job_id: "TEXT NOT NULL",
      domain: "TEXT NOT NULL CHECK (domain IN ('world','rule','character','tone','timeline','relationship'))",
      name: "TEXT NOT NULL",
      payload_json: "TEXT NOT NULL",
      anchors_json: "TEXT NOT NULL",
      provenance_json: "TEXT NOT NULL",
    },
    "PRIMARY KEY (job_id, domain, name)",
  );
  // Has the same key as the pass state, so a product and its progress can be joined one to one.
  createTable(
    db,
    "tessary_decon_product",
    {
      job_id: "TEXT NOT NULL",
      pass: "TEXT NOT NULL",
      unit: "TEXT NOT NULL",
      payload_json: "TEXT NOT NULL",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (job_id, pass, unit)",
  );
  // `dimension` stays outside the key: two reports of one kind on the same unit collide even if
  // their dimensions differ.
  createTable(
    db,
    "tessary_decon_report",
    {
      job_id: "TEXT NOT NULL",
      kind: "TEXT NOT NULL CHECK (kind IN ('book_reading','chapter_review','scene_annotation','style_report'))",
      unit: "TEXT NOT NULL",
      content_md: "TEXT NOT NULL",
      anchors_json: "TEXT NOT NULL DEFAULT '[]'",
      dimension: "TEXT",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (job_id, kind, unit)",
  );
  // At most three rows for a job, one for each checkpoint.
  createTable(
    db,
    "tessary_decon_review",
    {
      job_id: "TEXT NOT NULL",
      checkpoint: "TEXT NOT NULL CHECK (checkpoint IN ('dictionary','canon','craft'))",
      status: "TEXT NOT NULL CHECK (status IN ('pending','approved','off'))",
      note: "TEXT",
      updated_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    "PRIMARY KEY (job_id, checkpoint)",
  );
  // The job table's own key is of no help in finding the jobs of a material; the first index does
  // that, and narrows them by status.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_decon_job_material ON tessary_decon_job(material_ref, status);
    CREATE INDEX IF NOT EXISTS idx_tessary_canon_entry_job ON tessary_canon_entry(job_id, domain);
    CREATE INDEX IF NOT EXISTS idx_tessary_decon_product_pass ON tessary_decon_product(job_id, pass);
  `);
}
