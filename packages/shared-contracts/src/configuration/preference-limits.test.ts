/*
 * Pins how preference values of any kind are brought into range, and how a soft and a hard budget
 * cap are reconciled for use but refused for saving.
 */
import { expect, test } from "vitest";
import {
  clampBudgetCny,
  clampInterfaceScale,
  clampRedlinePercent,
  clampUsageRetentionDays,
  normalizeBudgetCaps,
  validateBudgetCapsForSave,
} from "./preference-limits";

// Infinity counts as unreadable and gives the defaults, not the upper limits. 0 is raised to the
// lowest scale and retention, yet as a cap it means none.
test.each([
  [undefined, 1, 90, undefined],
  ["1.15", 1, 90, undefined],
  [Number.POSITIVE_INFINITY, 1, 90, undefined],
  [0, 0.85, 7, undefined],
  [0.01, 0.85, 7, 0.01],
  [1.07, 1.07, 7, 1.07],
  [10.5, 1.3, 10.5, 10.5],
  [2_000_000, 1.3, 730, 1_000_000],
])("%j is clamped to scale %d, retention %d and cap %j", (value, scale, days, cap) => {
  expect([clampInterfaceScale(value), clampUsageRetentionDays(value), clampBudgetCny(value)]).toEqual([
    scale,
    days,
    cap,
  ]);
});

test("the red line lies in the upper half of the context window", () => {
  expect([30, 120, 80, undefined, Number.NaN].map(clampRedlinePercent)).toEqual([50, 100, 80, 95, 95]);
});

// Both caps are limited before they are compared: 3,000,000 and 2,000,000 each become 1,000,000,
// so nothing is lowered or refused.
test.each([
  [200, 100, { softCny: 100, hardCny: 100, softClampedToHard: true }, "软线金额（¥200）须不大于硬线金额（¥100）"],
  [100, 100, { softCny: 100, hardCny: 100, softClampedToHard: false }, null],
  [200, 0, { softCny: 200, hardCny: undefined, softClampedToHard: false }, null],
  [3_000_000, 2_000_000, { softCny: 1_000_000, hardCny: 1_000_000, softClampedToHard: false }, null],
])("a soft cap of %d under a hard cap of %d", (soft, hard, caps, refusal) => {
  expect(normalizeBudgetCaps(soft, hard)).toEqual(caps);
  expect(validateBudgetCapsForSave(soft, hard)).toBe(refusal);
});
