/*
 * Checks the ledger, the estimate and the choice of dimensions as plain functions, with no store
 * or model. The expected sums are written out, so a change to a token constant, to a rounding step
 * or to the order of passes shows up here.
 */
import { DECON_CRAFT_DIMENSION_IDS, type DeconTier } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { accumulateDeconCost, emptyCost, wouldExceedDeconBudget } from "./budget";
import { estimateDeconArcCount, estimateDeconCost } from "./cost-estimate";
import { validateDeconDimensions } from "./dimension-choice";

const ALL = [...DECON_CRAFT_DIMENSION_IDS];
const without = (...missing: string[]) => ALL.filter((id) => !missing.includes(id));

// The third column is the exact refusal, or undefined where the choice is accepted. The last row
// has two faults at once and fixes that the unknown dimension is reported before the repeated one.
test.each<[DeconTier, string[], string | undefined]>([
  ["coarse", ["style"], undefined],
  ["coarse", ["huoke"], "粗拆不含手艺层维度（只能勾选风格维——细拆/深度才选手艺维度子集）"],
  ["fine", ["huoke", "fubi", "style"], undefined],
  ["fine", ["style"], "细拆须选 1-3 个手艺维度（风格维可选、不计入数量）"],
  ["fine", ALL.slice(0, 4), "细拆须选 1-3 个手艺维度（风格维可选、不计入数量）"],
  ["deep", [...ALL, "style"], undefined],
  ["deep", without("duizhao", "fubi"), "深度档须包含全部 12 个手艺维度（缺：fubi、duizhao）"],
  ["coarse", ["style", "style"], "维度「style」重复勾选"],
  ["coarse", ["mood", "style", "style"], "未知维度「mood」——维度目录以拆书页选择器为准"],
])("a %s job over %j", (tier, dimensions, message) => {
  expect(validateDeconDimensions(tier, dimensions)).toBe(message);
});

test("the estimate follows the tier, what is there already and how much the models think", () => {
  const stats = { chapterCount: 100, charCount: 300_000 };
  const nothing = { p1a: false, p1b: false, p1c: false };
  const coarse = estimateDeconCost({ tier: "coarse", dimensions: [], stats, p1Reusable: nothing });
  // A chapter has 3000 characters, about 1764.7 tokens at 1.7 each, so p1b is 100 × (4000 + 2500 +
  // 1764.7), rounded to 826,471.
  const firstPasses = { p1a: 6000, p1b: 826_471, p1c: 12_000 };
  const always = { p2: 54_000, p3a: 396_471, "p5:book_reading": 20_000 };
  expect(coarse).toEqual({ totalTokens: 1_314_942, byPass: { ...firstPasses, ...always } });

  const fine = { tier: "fine", dimensions: ["huoke", "fubi", "style"], stats } as const;
  // 300,000 characters make 5 arcs. p6 is then 2 craft dimensions × 5 arcs × 3 candidates × 1600
  // tokens; style does not count as craft.
  const craft = { "p4:style": 18_500, "p4:huoke": 51_176, "p4:fubi": 90_000, "p5:chapter_review": 150_000, p6: 48_000 };
  const first = estimateDeconCost({ ...fine, p1Reusable: nothing });
  expect(first).toEqual({ totalTokens: 1_672_618, byPass: { ...firstPasses, ...always, ...craft } });
  // toEqual ignores the order of keys, so the order of the passes needs its own check.
  expect(Object.keys(first.byPass).slice(6)).toEqual(Object.keys(craft));

  const p1Reusable = { p1a: true, p1b: true, p1c: true };
  // A factor of 0 is ignored and leaves p3a and p6 as they were. The estimate is rounded before
  // the factor too: 51,176 × 1.5 gives 76,764, where the unrounded 51,176.47 would give 76,765.
  const second = estimateDeconCost({ ...fine, p1Reusable, thinkingBySlot: { "review-judge": 1.5, extraction: 0 } });
  const thought = { p2: 81_000, "p4:huoke": 76_764, "p4:fubi": 135_000 };
  expect(second).toEqual({ totalTokens: 925_735, byPass: { ...always, ...craft, ...thought } });

  const empty = { ...fine, tier: "deep", dimensions: ALL, stats: { chapterCount: 0, charCount: 0 } } as const;
  const { byPass } = estimateDeconCost({ ...empty, p1Reusable: nothing });
  // Without chapters the costs by chapter vanish, but at least one scene is still counted.
  expect(byPass).toMatchObject({ p1b: 0, p3a: 0, "p4:huoke": 0, "p5:chapter_review": 0, "p5:scene_annotation": 6000 });
  expect([0, 89_999, 90_000].map((charCount) => estimateDeconArcCount({ charCount }))).toEqual([1, 1, 2]);
});

test("a cap may be reached but not passed, and counts all passes of its kind", () => {
  const cost = accumulateDeconCost(accumulateDeconCost(emptyCost(), "p4:style", 500), "p4:huoke", 400, 2, false);
  expect(cost).toEqual({
    totalTokens: 900,
    calls: 3,
    byPass: { "p4:style": { tokens: 500, calls: 1 }, "p4:huoke": { tokens: 400, calls: 2 } },
    estimated: true,
  });
  const exceeds = (totalTokens: number | null, perPass: Record<string, number>, pass: string, tokens: number) =>
    wouldExceedDeconBudget({ totalTokens, perPass }, cost, pass, tokens);
  expect([exceeds(1000, {}, "p6", 100), exceeds(1000, {}, "p6", 101)]).toEqual([false, true]);
  expect([exceeds(null, { p4: 1000 }, "p4:fubi", 100), exceeds(null, { p4: 1000 }, "p4:fubi", 101)]).toEqual([
    false,
    true,
  ]);
  // A cap under a full pass id has no effect, because the lookup uses "p4".
  expect(exceeds(null, { "p4:huoke": 1 }, "p4:huoke", 100)).toBe(false);
});

test("charges are whole and never negative", () => {
  // 12.5 is booked as 13 and -3 as 0. The one call comes from the default of the second charge.
  const charged = accumulateDeconCost(accumulateDeconCost(emptyCost(), "p2", 12.5, 0), "p2", -3);
  expect(charged).toMatchObject({ totalTokens: 13, calls: 1 });
});
