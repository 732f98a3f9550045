/*
 * Checks the stored ledgers against a craft library that is opened anew before each test and
 * closed after it. The tests write through the upsert and read back through the list and get
 * methods; two of them also reach for the database itself, to cap its size or to damage a row.
 */
import type { CraftDistillLedger } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CraftLibrary, openCraftLibrary } from "../../../../../../../tests/support/craft-library";
import { CRAFT_DISTILL_INTERRUPTED_NOTE, EMPTY_STATS } from "./ledger";

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

const hash = `sha256:${"a".repeat(64)}`;
/**
 * The number goes into both the id and a counter, so mixed-up rows show: `ledger(2)` is
 * `mat-000000000002` with 2 claims.
 */
const ledger = (at: number, changes: Partial<CraftDistillLedger> = {}): CraftDistillLedger => ({
  materialId: `mat-${String(at).padStart(12, "0")}`,
  contentHash: hash,
  derivedHash: hash,
  status: "running",
  stats: { ...EMPTY_STATS, claims: at, droppedNoAnchor: 2 },
  phase: "dedup",
  error: null,
  distilledAt: null,
  ...changes,
});

it("keeps one ledger a material, and closes those that nobody will go on with", () => {
  const { distillLedgers } = library;
  const running = ledger(1);
  // Differs in phase and error, so the list below shows that the second write replaced both.
  distillLedgers.upsertCraftDistillLedger(ledger(1, { phase: "extracting", error: "alt" }));
  distillLedgers.upsertCraftDistillLedger(running);
  const done = ledger(2, { status: "done", phase: null, distilledAt: "2031-01-01" });
  distillLedgers.upsertCraftDistillLedger(done);
  expect(distillLedgers.listCraftDistillLedgers([])).toEqual([running, done]);
  expect(distillLedgers.listCraftDistillLedgers([done.materialId, "mat-ffffffffffff"])).toEqual([done]);

  expect(distillLedgers.closeStaleRunningDistills()).toBe(1);
  const closed = { ...running, status: "failed", phase: null, error: CRAFT_DISTILL_INTERRUPTED_NOTE };
  expect(distillLedgers.listCraftDistillLedgers()).toEqual([closed, done]);
});

it("says how a run ended also when the disk is full", () => {
  const { distillLedgers, database } = library;
  const other = ledger(2, { status: "done", phase: null });
  for (const record of [ledger(1), other]) distillLedgers.upsertCraftDistillLedger(record);
  const db = database.getDb();
  // Allows no page beyond those the database has now, so the error text below, about 3 MB in
  // UTF-8, cannot be stored.
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  const failed = ledger(1, { status: "failed", phase: null, error: "盘".repeat(1_000_000) });
  expect(() => distillLedgers.upsertCraftDistillLedger(failed)).toThrow("full");
  // The failed ledger is kept in memory, hides its older row and is listed after the stored ones.
  expect(distillLedgers.listCraftDistillLedgers()).toEqual([other, failed]);
  expect(distillLedgers.listCraftDistillLedgers([other.materialId])).toEqual([other]);

  // A write that fits drops the copy in memory, so the row counts again and is back in its place.
  distillLedgers.upsertCraftDistillLedger(ledger(1));
  expect(distillLedgers.listCraftDistillLedgers()).toEqual([ledger(1), other]);
});

// Undefined stats stand for a row that is refused as a whole; a counter that is merely missing
// reads as 0.
it.each([
  ["no counters", `stats_json = '{"claims":1}'`, { ...EMPTY_STATS, claims: 1 }],
  ["damaged counters", "stats_json = '{'", undefined],
  ["half a claim", `stats_json = '{"claims":0.5}'`, undefined],
  ["an unknown phase", "phase = 'thinking'", undefined],
  ["a short hash", "derived_hash = 'sha256:a'", undefined],
])("reads a row with %s as it can", (_, change, stats) => {
  const { distillLedgers, database } = library;
  const { materialId } = ledger(1);
  distillLedgers.upsertCraftDistillLedger(ledger(1));
  database.getDb().exec(`UPDATE tessary_craft_distill SET ${change}`);
  expect(distillLedgers.getCraftDistillLedger(materialId)?.stats).toEqual(stats);
  expect(distillLedgers.listCraftDistillLedgers()).toHaveLength(stats ? 1 : 0);
});
