import type { Database } from "better-sqlite3";
import { createTable } from "../create-table";

/** One row for each attempt of a model call. */
export function createUsageTables(db: Database): void {
  createTable(db, "tessary_llm_log", {
    // Never given twice, not even after the ledger was cleared.
    id: "INTEGER PRIMARY KEY AUTOINCREMENT",
    // Milliseconds since 1970, when the call began.
    ts: "INTEGER NOT NULL",
    protocol: "TEXT NOT NULL",
    key_id: "TEXT NOT NULL",
    model_id: "TEXT NOT NULL",
    task_type: "TEXT",
    lane: "TEXT",
    session_key: "TEXT",
    stream: "INTEGER NOT NULL DEFAULT 0",
    success: "INTEGER NOT NULL CHECK(success IN (0,1))",
    error_kind: "TEXT",
    error_message: "TEXT",
    // As the provider reported them. NULL: not reported, which is not 0.
    input_tokens: "INTEGER",
    output_tokens: "INTEGER",
    thinking_tokens: "INTEGER",
    cache_read_tokens: "INTEGER",
    total_tokens: "INTEGER",
    // Shared by all attempts of one call.
    call_id: "TEXT",
    session_id: "TEXT",
    image_count: "INTEGER",
    latency_ms: "INTEGER NOT NULL",
    // NULL when nothing was streamed.
    first_delta_ms: "INTEGER",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tessary_llm_log_ts ON tessary_llm_log(ts DESC);
    CREATE INDEX IF NOT EXISTS idx_tessary_llm_log_model_ts ON tessary_llm_log(model_id, ts DESC);
    CREATE INDEX IF NOT EXISTS idx_tessary_llm_log_task_ts ON tessary_llm_log(task_type, ts DESC);
    -- Holds all that the sums by model read, in their order: the overview of a large ledger takes a third of the time.
    CREATE INDEX IF NOT EXISTS idx_tessary_llm_log_sums ON tessary_llm_log(
      model_id, key_id, protocol, ts, success,
      input_tokens, output_tokens, thinking_tokens, cache_read_tokens, total_tokens
    );
  `);
}
