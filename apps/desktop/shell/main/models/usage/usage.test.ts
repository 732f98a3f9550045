/*
 * Tests the usage functions through `createUsage`, on a real database in a temporary folder and
 * with the clock held still. Each test starts with an empty ledger, default preferences and two
 * keys with the same prices. It records calls, then reads the overview or asks the budget gate.
 * Preferences and keys are handed over as functions, so a test can change them midway and the next
 * question sees the change.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GenerationCallRecord } from "@tessary/model-protocols";
import { type ApiKeyEntry, DEFAULT_USER_PREFERENCES, type UserPreferences } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase, type StoryDatabase } from "../../ground/database/connection";
import { createUsage, type Usage } from "./usage";

/**
 * Months count from zero: this is 20 May, three in the afternoon, local time.
 */
const NOW = new Date(2031, 4, 20, 15);
const DAY_MS = 86_400_000;

let home: string;
let database: StoryDatabase;
let usage: Usage;
let log: ReturnType<typeof createRecordedLog>;
let preferences: UserPreferences;
let keys: ApiKeyEntry[];

beforeEach(() => {
  // Only `Date` is replaced, and it stands still until a test sets it; timers run as usual.
  vi.useFakeTimers({ toFake: ["Date"], now: NOW });
  home = mkdtempSync(join(tmpdir(), "usage-"));
  log = createRecordedLog();
  database = createDatabase({ dataHome: home, resourcesDir: home, log: log.log });
  database.getDb();
  // Drops what opening the database logged, so that a test finds only the entries it caused
  // itself.
  log.entries.length = 0;
  preferences = { ...DEFAULT_USER_PREFERENCES };
  keys = [keyWithPrices("house"), keyWithPrices("relay")];
  const readModelConfig = () => ({ keys });
  usage = createUsage({ database, log: log.log, readModelConfig, readUserPreferences: () => preferences });
});
afterEach(() => {
  vi.useRealTimers();
  // Closed before the folder is removed, since Windows does not delete a file that is open.
  database.closeDb();
  rmSync(home, { recursive: true });
});

/** "writer" costs 2 yuan in, 8 out and 0.2 for cached input, for a million tokens each; "gift" has no price. */
function keyWithPrices(id: string): ApiKeyEntry {
  const model = (modelId: string) => ({ id: modelId, alias: modelId, capability: "text" as const, enabled: true });
  const pricing = { inputPerMillion: 2, outputPerMillion: 8, cachedInputPerMillion: 0.2 };
  return { id, name: id, protocol: "openai-compatible", models: [{ ...model("writer"), pricing }, model("gift")] };
}

/**
 * Without arguments, a successful call just now that reports no tokens.
 */
const record = (call: Partial<GenerationCallRecord> = {}) =>
  usage.insertUsageLog({
    ts: Date.now(),
    protocol: "openai-compatible",
    keyId: "house",
    modelId: "writer",
    stream: true,
    success: true,
    latencyMs: 900,
    ...call,
  });

it("shows what every window used and cost, by model and by task", () => {
  const million = 1_000_000;
  // 2 yuan for the input and 8 for the output: the 10 of today.
  record({ taskType: "dialogue", inputTokens: million, outputTokens: million, totalTokens: 2 * million });
  // The very first moment of the seven-day window; its 2 yuan bring the week to 12.
  record({ keyId: "relay", ts: new Date(2031, 4, 14).getTime(), inputTokens: million, totalTokens: million });
  // One millisecond too early for the week, but within the month, where it counts as a failed call
  // and adds no cost.
  record({ modelId: "gift", ts: new Date(2031, 4, 14).getTime() - 1, taskType: "extraction", success: false });
  // The last minute of April counts in the total alone: 8 yuan of output on top of 12 make 20.
  record({ ts: new Date(2031, 3, 30, 23, 59).getTime(), outputTokens: million });

  const overview = usage.buildUsageOverview();
  expect(overview.today).toMatchObject({ calls: 1, inputTokens: million, thinkingTokens: null, estimatedCost: 10 });
  expect(overview.last7d).toMatchObject({ calls: 2, failedCalls: 0, inputTokens: 2 * million, estimatedCost: 12 });
  expect(overview.month).toMatchObject({ calls: 3, failedCalls: 1, estimatedCost: 12 });
  expect(overview.total).toMatchObject({ calls: 4, estimatedCost: 20 });
  // Both keys offer the same model id, so their calls fold into one row.
  expect(overview.byModel).toMatchObject([{ modelId: "writer", keyIds: ["house", "relay"], estimatedCost: 12 }]);
  expect(overview.byTask.map(({ taskType, calls }) => [taskType, calls])).toEqual([
    ["dialogue", 1],
    [null, 1],
  ]);
  // Later insertions come first, whatever the time of the call: the fourth record has the earliest
  // `ts`.
  expect(overview.recent.map(({ id }) => id)).toEqual([4, 3, 2, 1]);
  expect(overview.recent[1]).toMatchObject({ success: false, stream: true, taskType: "extraction", errorKind: null });
  expect(overview).toMatchObject({ retentionDays: 90 });
  expect(overview).not.toHaveProperty("budget");
});

it("tells apart no calls, no report and no price", () => {
  const { today } = usage.buildUsageOverview();
  // No calls give sums of 0 and no cost at all. Below, a count that was not reported is null, and
  // a model without a price leaves `estimatedCost` out.
  expect(today).toEqual({
    calls: 0,
    failedCalls: 0,
    inputTokens: 0,
    outputTokens: 0,
    thinkingTokens: 0,
    cacheReadTokens: 0,
    totalTokens: 0,
  });
  record({ modelId: "gift", inputTokens: 5 });
  const reported = { calls: 1, inputTokens: 5, outputTokens: null };
  expect(usage.buildUsageOverview().today).toMatchObject(reported);
  expect(usage.buildUsageOverview().today).not.toHaveProperty("estimatedCost");
});

it("charges cached input once, whichever way the provider counts it", () => {
  const tokens = { inputTokens: 1_000_000, cacheReadTokens: 900_000 };
  for (const protocol of ["anthropic-compatible", "openai-compatible"] as const) {
    record({ ...tokens, protocol });
    // 100,000 fresh tokens at 2 yuan a million cost 0.2, and 900,000 cached ones at 0.2 cost 0.18.
    expect(usage.buildUsageOverview().today.estimatedCost).toBe(0.38);
    usage.clearLedger();
  }
  record({ ...tokens, protocol: "antigravity-cli" });
  // For this protocol the cached tokens are not taken off the input: the full million costs 2
  // yuan, and the cached tokens add 0.18.
  expect(usage.buildUsageOverview().today.estimatedCost).toBe(2.18);
});

it("forgets calls at the end of the retention, or at once when the author clears the ledger", () => {
  record({ ts: Date.now() - 10 * DAY_MS });
  record();
  expect(usage.buildUsageOverview().total.calls).toBe(2);
  // The older call is ten days old: within the default of 90 days, beyond these seven.
  preferences.usageRetentionDays = 7;
  expect(usage.buildUsageOverview().total.calls).toBe(1);
  // Just one row is left to delete, which shows that the overview had removed the expired call and
  // not merely hidden it.
  expect(usage.clearLedger()).toBe(1);
  expect(usage.clearLedger()).toBe(0);
});

describe("the month's budget", () => {
  // Half a million input tokens at 2 yuan a million cost 1 yuan, so `spend(6)` costs 6.
  const spend = (yuan: number, call: Partial<GenerationCallRecord> = {}) =>
    record({ inputTokens: yuan * 500_000, ...call });

  it("refuses calls from the hard cap on, and only marks the soft one", () => {
    preferences.budgetSoftCny = 10;
    spend(9.99);
    expect(usage.buildUsageOverview().budget).toEqual({ softCny: 10, state: "ok", monthSpentCny: 9.99 });
    // Brings the month to exactly 10: a cap counts as reached when the spending equals it, not
    // only beyond it.
    spend(0.01);
    expect(usage.buildUsageOverview().budget).toMatchObject({ state: "soft" });
    expect(usage.budgetGate()).toEqual({ allowed: true });

    // Both caps now stand at 10, and the hard one decides the state.
    preferences.budgetHardCny = 10;
    expect(usage.buildUsageOverview().budget).toMatchObject({ state: "hard" });
    expect(usage.budgetGate()).toEqual({ allowed: false, spentCny: 10, hardCapCny: 10 });
  });

  it("follows the ledger, the prices and the calendar from one call to the next", () => {
    preferences.budgetHardCny = 10;
    const isAllowed = () => usage.budgetGate().allowed;
    spend(6);
    // A millisecond before May begins, so these 50 yuan do not count and the month stands at 6.
    spend(50, { ts: new Date(2031, 4, 1).getTime() - 1 });
    expect(isAllowed()).toBe(true);
    spend(3, { keyId: "relay" });
    spend(1);
    expect(isAllowed()).toBe(false);
    // Without the "relay" key its 3 yuan have no price, and 7 of the 10 remain. Past calls are
    // costed with the prices of the moment, so restoring the key blocks again.
    keys = [keyWithPrices("house")];
    expect(isAllowed()).toBe(true);
    keys = [keyWithPrices("house"), keyWithPrices("relay")];
    expect(isAllowed()).toBe(false);

    usage.clearLedger();
    expect(isAllowed()).toBe(true);
    spend(10);
    expect(isAllowed()).toBe(false);
    // June begins, and the 10 yuan of May no longer count.
    vi.setSystemTime(new Date(2031, 5, 1));
    expect(isAllowed()).toBe(true);
  });

  it("says when the retention cuts into the month", () => {
    preferences.budgetSoftCny = 1;
    preferences.usageRetentionDays = 7;
    // Seven days back from 20 May is 13 May, so the first days of the month may be missing from
    // the sum.
    expect(usage.buildUsageOverview().budget).toMatchObject({ windowTruncated: true });
    // Seven days back from 3 May lies in April: the retention covers the whole month so far.
    vi.setSystemTime(new Date(2031, 4, 3));
    expect(usage.buildUsageOverview().budget).not.toHaveProperty("windowTruncated");
  });

  it("lets calls pass, with a warning, when the ledger or the prices cannot be read", () => {
    preferences.budgetHardCny = 1;
    // With the table renamed, both writing and reading fail. Neither throws: the insert and the
    // gate each leave a warning.
    database.getDb().exec("ALTER TABLE tessary_llm_log RENAME TO elsewhere");
    record();
    expect(usage.budgetGate()).toEqual({ allowed: true });
    expect(log.entries.map(({ msg }) => msg)).toEqual([
      "tessary_llm_log insert failed (usage metering is best-effort; generation unaffected)",
      "budget gate evaluation failed (allowing call — best-effort enforcement)",
    ]);
  });
});
