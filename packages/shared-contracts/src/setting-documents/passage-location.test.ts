/*
 * Pins down how an anchored passage is found again by its exact quote, with context and distance
 * used to choose between repeats, and how anchors are cut from a text.
 */
import { expect, test } from "vitest";
import { diceSimilarity, findExactOccurrenceRanges, locateSelection, splicePassage } from "./passage-location";
import { buildSelectionAnchor } from "./selection-anchor";

test("a passage is found again after the text before it has grown", () => {
  const draft = `雪停了。他说：走。${"夜".repeat(200)}门开了。他说：走。天亮了。`;
  const from = draft.lastIndexOf("他说：走。");
  const anchor = buildSelectionAnchor(draft, "他说：走。", from, from + 5, 4);
  expect(anchor).toEqual({
    quote: "他说：走。",
    prefix: "门开了。",
    suffix: "天亮了。",
    rangeHint: { from, to: from + 5 },
  });

  // The quote now stands at 304 and 513, and the old hint of 213 favours the wrong one. Matching
  // context gives the second 4.25 against about 0.86. The `$&` must come out literally, as it
  // would not from a string `replace`.
  const grown = `${"序".repeat(300)}${draft}`;
  expect(splicePassage(grown, anchor, "他说：$&。")).toEqual({
    status: "spliced",
    text: `${grown.slice(0, 300 + from)}他说：$&。天亮了。`,
  });
  expect(splicePassage(draft.replaceAll("走", "留"), anchor, "")).toEqual({
    status: "locate-failed",
    reason: "not-found",
  });
});

// Without context only distance scores: 1 against 1 / 1.5 at offset 50, a lead of 0.33 that stays
// under 0.5. At offset 150 the lead is 0.6 and decides.
test("places that nothing tells apart are all offered", () => {
  const anchor = { quote: "走。", prefix: "", suffix: "", rangeHint: { from: 0, to: 2 } };
  expect(locateSelection(`走。${"夜".repeat(48)}走。`, anchor)).toEqual({
    status: "ambiguous",
    candidates: [
      { from: 0, to: 2 },
      { from: 50, to: 52 },
    ],
  });
  expect(locateSelection(`走。${"夜".repeat(148)}走。`, anchor)).toEqual({ status: "unique", from: 0, to: 2 });
});

test("an anchor outside the text is drawn back into it", () => {
  expect(buildSelectionAnchor("雪停了", "雪", 9, 2)).toEqual({
    quote: "雪",
    prefix: "雪停了",
    suffix: "",
    rangeHint: { from: 3, to: 3 },
  });
});

test("the context of an anchor holds no half characters", () => {
  // Two units back from 3 lands inside the first emoji, and two on from 4 inside the last. Both
  // cuts move to the earlier boundary, so the prefix grows to three units and the suffix shrinks
  // to one.
  expect(buildSelectionAnchor("😀雪停了😀", "停", 3, 4, 2)).toMatchObject({ prefix: "😀雪", suffix: "了" });
});

test("occurrences may overlap", () => {
  expect(findExactOccurrenceRanges("哈哈哈", "哈哈").map(({ from }) => from)).toEqual([0, 1]);
  // An empty needle would match at each step and keep the search loop from ending.
  expect(findExactOccurrenceRanges("哈哈哈", "")).toEqual([]);
});

test.each([
  ["雪落", "雪落", 1],
  ["雪", "雪", 0],
  ["雪落了", "雪落下", 0.5],
  ["", "雪落", 0],
  ["哈哈哈", "哈哈", 2 / 3],
])("%s and %s share %d", (a, b, similarity) => {
  expect(diceSimilarity(a, b)).toBeCloseTo(similarity, 10);
});
