/*
 * Runs the cost estimate over a table of token counts and prices, with costs in yuan and prices
 * per million tokens.
 */
import { expect, test } from "vitest";
import { estimateUsageCost } from "./usage-cost";

const MILLION = 1_000_000;

// Cached input without its own price falls back to the input price: 1000 × 3 / 1,000,000 = 0.003.
// An explicit 0 stays free.
test.each([
  ["only the input has a price", { inputTokens: MILLION, outputTokens: 500_000 }, { inputPerMillion: 2 }, 2],
  ["thinking costs what output costs", { outputTokens: MILLION, thinkingTokens: MILLION }, { outputPerMillion: 3 }, 6],
  ["cached input without a price of its own", { cacheReadTokens: 1000 }, { inputPerMillion: 3 }, 0.003],
  ["cached input", { cacheReadTokens: MILLION }, { inputPerMillion: 3, cachedInputPerMillion: 0 }, 0],
  ["counts that nobody reported", { inputTokens: null }, { inputPerMillion: 3 }, 0],
  ["no price", { inputTokens: MILLION }, {}, undefined],
  ["a model that is gone", { inputTokens: MILLION }, undefined, undefined],
])("%s", (_case, tokens, pricing, cost) => {
  // `toBe` keeps undefined, for no price, apart from a cost of 0.
  expect(estimateUsageCost(tokens, pricing)).toBe(cost);
});
