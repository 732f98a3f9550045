import {
  type CraftDistillLedger,
  type CraftDistillStats,
  craftDistillLedgerSchema,
  parseJson,
  recordOf,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";

/** What a run that was under way when the application ended says from the next start on. */
export const CRAFT_DISTILL_INTERRUPTED_NOTE = "应用中断，蒸馏未完成——重新蒸馏将全量重跑。";

/** Statuses that only a living run may have. */
const CRAFT_DISTILL_STALE_STATUSES = ["pending", "running"] as const;

/** The counters by their names in the stored JSON. */
const STATS_KEYS: Record<keyof CraftDistillStats, string> = {
  claims: "claims",
  anchored: "anchored",
  droppedNoAnchor: "dropped_no_anchor",
  droppedMalformed: "dropped_malformed",
  droppedNoCategory: "dropped_no_category",
  mergedAuto: "merged_auto",
  mergeReviews: "merge_reviews",
  newCards: "new_cards",
  disputes: "disputes",
};

type Counter = keyof CraftDistillStats;
const COUNTERS = Object.keys(STATS_KEYS) as Counter[];

const statsFrom = (countOf: (counter: Counter) => number) =>
  // The entries of a record lose the names of its keys.
  Object.fromEntries(COUNTERS.map((counter) => [counter, countOf(counter)])) as CraftDistillStats;

export const EMPTY_STATS: Readonly<CraftDistillStats> = statsFrom(() => 0);

const SELECT = `SELECT material_id AS materialId, content_hash AS contentHash, derived_hash AS derivedHash, status,
    stats_json AS stats, phase, error, distilled_at AS distilledAt, rest_json AS rest
  FROM tessary_craft_distill`;

const UPSERT = `INSERT INTO tessary_craft_distill
    (material_id, content_hash, derived_hash, status, stats_json, phase, error, distilled_at, rest_json)
  VALUES (@materialId, @contentHash, @derivedHash, @status, @stats, @phase, @error, @distilledAt, @rest)
  ON CONFLICT (material_id) DO UPDATE SET content_hash = excluded.content_hash, derived_hash = excluded.derived_hash,
    status = excluded.status, stats_json = excluded.stats_json, phase = excluded.phase, error = excluded.error,
    distilled_at = excluded.distilled_at, rest_json = excluded.rest_json`;

type StoredLedger = Record<keyof CraftDistillLedger, string | null> & { stats: string };

export type CraftDistillLedgers = ReturnType<typeof createCraftDistillLedgers>;

/** How the last distillation of each material went. Pages read it back, since a push may be lost. */
export function createCraftDistillLedgers({ getDb }: Pick<StoryDatabase, "getDb">) {
  /** By material id. On a full disk the author still hears that a run has failed. */
  const unwritten = new Map<string, CraftDistillLedger>();

  return {
    upsertCraftDistillLedger(record: CraftDistillLedger): void {
      unwritten.set(record.materialId, { ...record });
      getDb()
        .prepare(UPSERT)
        .run({
          ...record,
          stats: statsToJson(record.stats),
          rest: record.rest ? JSON.stringify(record.rest) : null,
        });
      unwritten.delete(record.materialId);
    },

    removeCraftDistillLedger(materialId: string): void {
      unwritten.delete(materialId);
      getDb().prepare("DELETE FROM tessary_craft_distill WHERE material_id = ?").run(materialId);
    },

    /** Null also for a row that cannot be read. */
    getCraftDistillLedger(materialId: string): CraftDistillLedger | null {
      const row = getDb().prepare<[string], StoredLedger>(`${SELECT} WHERE material_id = ?`).get(materialId);
      return row ? rowToLedger(row) : null;
    },

    /** Those of the materials, or all when none is named. */
    listCraftDistillLedgers(materialIds: readonly string[] = []): CraftDistillLedger[] {
      const rows =
        materialIds.length === 0
          ? getDb().prepare<[], StoredLedger>(SELECT).all()
          : getDb()
              .prepare<[string], StoredLedger>(`${SELECT} WHERE material_id IN (SELECT value FROM json_each(?))`)
              .all(JSON.stringify(materialIds));
      const written = rows.map(rowToLedger).filter((ledger) => ledger !== null);
      if (unwritten.size === 0) return written;
      const latest = [...unwritten.values()].filter(
        ({ materialId }) => materialIds.length === 0 || materialIds.includes(materialId),
      );
      return [...written.filter(({ materialId }) => !unwritten.has(materialId)), ...latest];
    },

    /** For the start, when no run can be under way. Answers how many were left. */
    closeStaleRunningDistills: (): number =>
      getDb()
        .prepare(
          `UPDATE tessary_craft_distill SET status = 'failed', phase = NULL, error = ?
           WHERE status IN (${CRAFT_DISTILL_STALE_STATUSES.map((status) => `'${status}'`)})`,
        )
        .run(CRAFT_DISTILL_INTERRUPTED_NOTE).changes,
  };
}

function statsToJson(stats: CraftDistillStats): string {
  return JSON.stringify(Object.fromEntries(COUNTERS.map((counter) => [STATS_KEYS[counter], stats[counter]])));
}

function rowToLedger(row: StoredLedger): CraftDistillLedger | null {
  const stored = recordOf(parseJson(row.stats));
  if (!stored) return null;
  // Rows from before a counter existed lack it.
  const countOf = (counter: Counter) => {
    const count = stored[STATS_KEYS[counter]];
    return typeof count === "number" ? count : 0;
  };
  const rest = parseJson(row.rest ?? "");
  return craftDistillLedgerSchema.safeParse({ ...row, stats: statsFrom(countOf), rest }).data ?? null;
}
