import type { GenerationCallRecord } from "@tessary/model-protocols";
import type { RecentCall, UsageCounts, UsageTaskRow } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { DAY_MS } from "./calendar-windows";
import { foldCounts } from "./fold-usage";

/** All calls of one model by one key, as far as a window reaches. */
export interface UsageKeyModelRow extends UsageCounts {
  keyId: string;
  modelId: string;
  protocol: string;
}

export type UsageLedger = ReturnType<typeof createUsageLedger>;

const COLUMNS = {
  ts: "ts",
  protocol: "protocol",
  keyId: "key_id",
  modelId: "model_id",
  taskType: "task_type",
  lane: "lane",
  sessionKey: "session_key",
  stream: "stream",
  success: "success",
  errorKind: "error_kind",
  errorMessage: "error_message",
  inputTokens: "input_tokens",
  outputTokens: "output_tokens",
  thinkingTokens: "thinking_tokens",
  cacheReadTokens: "cache_read_tokens",
  totalTokens: "total_tokens",
  latencyMs: "latency_ms",
  firstDeltaMs: "first_delta_ms",
  callId: "call_id",
  sessionId: "session_id",
  imageCount: "image_count",
} as const satisfies Record<keyof GenerationCallRecord, string>;

const FIELDS = Object.keys(COLUMNS) as (keyof GenerationCallRecord)[];

const INSERT = `INSERT INTO tessary_llm_log (${Object.values(COLUMNS).join(", ")})
  VALUES (${FIELDS.map(() => "?").join(", ")})`;

/** A sum skips rows that did not report the count, and is NULL when none did. */
const COUNTS = `COUNT(*) AS calls, SUM(success = 0) AS failedCalls, SUM(input_tokens) AS inputTokens,
  SUM(output_tokens) AS outputTokens, SUM(thinking_tokens) AS thinkingTokens,
  SUM(cache_read_tokens) AS cacheReadTokens, SUM(total_tokens) AS totalTokens`;

/** Every model call of this machine, with what it used. */
export function createUsageLedger({ getDb }: Pick<StoryDatabase, "getDb">, log: Logger) {
  /** Sums that grow with the ledger, for whoever asks before every model call. */
  let running: { sinceMs: number; lastId: number; rows: Map<string, UsageKeyModelRow> } | undefined;

  const removeRows = (condition: string, ...values: number[]): number => {
    const { changes } = getDb()
      .prepare(`DELETE FROM tessary_llm_log ${condition}`)
      .run(...values);
    if (changes > 0) running = undefined;
    return changes;
  };

  const sumByKeyModel = (condition: string, ...values: number[]) =>
    getDb()
      .prepare<number[], UsageKeyModelRow>(
        `SELECT key_id AS keyId, model_id AS modelId, protocol, ${COUNTS}
         FROM tessary_llm_log ${condition}
         GROUP BY model_id, key_id, protocol ORDER BY model_id, key_id, protocol`,
      )
      .all(...values);

  return {
    /** Never fails: the call that the record is about has been made, and its answer counts more. */
    insertUsageLog(record: GenerationCallRecord): void {
      try {
        getDb()
          .prepare(INSERT)
          .run(FIELDS.map((field) => columnValue(record[field])));
      } catch (error) {
        log.warn(
          { err: errorMessage(error) },
          "tessary_llm_log insert failed (usage metering is best-effort; generation unaffected)",
        );
      }
    },

    usageByKeyModelSince: (sinceMs: number): UsageKeyModelRow[] => sumByKeyModel("WHERE ts >= ?", sinceMs),

    /** The same sums in any order, reading only the rows that came since the last question about this window. */
    runningUsageSince(sinceMs: number): UsageKeyModelRow[] {
      const lastId = getDb().prepare<[], number | null>("SELECT MAX(id) FROM tessary_llm_log").pluck().get() ?? 0;
      const known = running?.sinceMs === sinceMs ? running : undefined;
      const added = known
        ? // Every index would lead through all rows of the window.
          sumByKeyModel("NOT INDEXED WHERE id > ? AND ts >= ?", known.lastId, sinceMs)
        : sumByKeyModel("WHERE ts >= ?", sinceMs);
      const rows = new Map(known?.rows);
      for (const row of added) {
        const name = JSON.stringify([row.keyId, row.modelId, row.protocol]);
        const before = rows.get(name);
        rows.set(name, before ? { ...row, ...foldCounts([before, row]) } : row);
      }
      running = { sinceMs, lastId, rows };
      return [...rows.values()];
    },

    /** The task that used most comes first. */
    usageByTaskSince: (sinceMs: number): UsageTaskRow[] =>
      getDb()
        .prepare<[number], UsageTaskRow>(
          `SELECT task_type AS taskType, ${COUNTS} FROM tessary_llm_log WHERE ts >= ?
           GROUP BY task_type ORDER BY totalTokens DESC NULLS LAST`,
        )
        .all(sinceMs),

    /** The newest first. */
    recentUsageLogs: (limit: number): RecentCall[] =>
      getDb()
        .prepare<[number], RecentCallRow>(`SELECT ${RECENT_FIELDS} FROM tessary_llm_log ORDER BY id DESC LIMIT ?`)
        .all(limit)
        .map((row) => ({ ...row, stream: row.stream === 1, success: row.success === 1 })),

    /** Answers how many calls were forgotten. */
    pruneExpiredLedger: (retentionDays: number): number =>
      removeRows("WHERE ts < ?", Date.now() - retentionDays * DAY_MS),

    clearLedger: (): number => removeRows(""),
  };
}

const columnValue = (value: string | number | boolean | undefined) =>
  typeof value === "boolean" ? Number(value) : (value ?? null);

type RecentCallRow = Omit<RecentCall, "stream" | "success"> & { stream: number; success: number };

const RECENT_FIELDS = [
  "id",
  ...FIELDS.filter((field) => field !== "lane" && field !== "callId" && field !== "sessionId").map(
    (field) => `${COLUMNS[field]} AS ${field}`,
  ),
].join(", ");
