/*
 * Checks the percentage, redline flag and tooltip, and that a missing or zero window gives no
 * view.
 */
import { expect, it } from "vitest";
import { contextUsageView } from "./context-usage-view";

// 101,900 of 128,000 is about 79.6 percent, which rounds to 80 and so reaches the redline.
it.each([
  [130_000, 128_000, { percent: 100, isRedline: true, tooltip: "130,000 / 128,000 tokens" }],
  [101_900, 128_000, { percent: 80, isRedline: true, tooltip: "101,900 / 128,000 tokens" }],
  [999, 1_048_576, { percent: 0, isRedline: false, tooltip: "999 / 1,048,576 tokens" }],
  [1, null, undefined],
  [1, 0, undefined],
])("%i of %o", (usedTokens, windowTokens, view) =>
  expect(contextUsageView({ usedTokens, windowTokens, redlinePercent: 80 })).toEqual(view),
);
