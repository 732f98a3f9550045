/*
 * Checks how the strongest chapters are chosen, which passage of them is read closely, and which
 * labels belong to that passage. The inputs are synthetic: paragraphs of equal length and labels
 * with just the fields that matter, so that each expected result can be worked out by hand from
 * the weights, the share of chapters and the window length in the tested module.
 */
import type { DeconEmotionalBeat, DeconSpan } from "@tessary/shared-contracts";
import { describe, expect, test } from "vitest";
import { factsOf, labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { labelsWithinWindow, pickDeconSceneWindow, selectDeconSceneCandidates } from "./famous-scenes";

/**
 * With a window limit of 6000 characters, a full window is six such paragraphs, which is why the
 * expected pairs below lie six apart.
 */
const PARAGRAPH = 1000;
/**
 * The paragraph fields can stay fixed, because scoring, the search for the peak and the label
 * filter read only the character offsets.
 */
const spanOf = (charStart: number, charEnd: number): DeconSpan => ({
  chapterIndex: 0,
  charStart,
  charEnd,
  paraStart: 0,
  paraEnd: 1,
});
/**
 * The plain event is far longer than the one that carries the plot, so a choice by length alone
 * would pick the wrong one.
 */
const factsWithKernel = (span: DeconSpan) =>
  factsOf({
    events: [
      { what: "路过", span: spanOf(0, 9999) },
      { what: "开仓", span, kernel: true },
    ],
  });

/** Each other beat adds half a point to its chapter. */
function candidatesOf(beatsByChapter: readonly number[]): number[] {
  const chapters = beatsByChapter.map((_, index) => ({ index }));
  const labels = new Map(
    beatsByChapter.map((count, index) => {
      const emotionalBeats = Array.from({ length: count }, () => ({ beat: "拉扯" as const, span: spanOf(0, 1) }));
      return [index, labelsOf({ emotionalBeats })];
    }),
  );
  // Without character counts the highlight density is 0, and without facts no event counts, so the
  // beats alone decide.
  return selectDeconSceneCandidates(chapters, { chapterChars: [], labels, facts: new Map() });
}

describe("the chapters with the strongest scenes", () => {
  // The target is 0.3 of the chapters, rounded, and at least 1: five give 1.5 and so 2, seven give
  // 2.1 and so 2. In the neighbour case chapter 4 leads with 2.5 points, chapter 5 is barred by
  // it, and chapter 6 follows with 1.5.
  test.each([
    ["one of one", [1], [0]],
    ["halves of the share count as one", [1, 0, 2, 0, 3], [4, 2]],
    ["a neighbour of a better one is passed over", [0, 0, 0, 0, 5, 4, 3], [4, 6]],
    ["of equals the earlier", [2, 0, 2, 0, 2], [0, 2]],
    ["none where nothing stands out", [0, 0, 0], []],
  ])("%s", (_, beats, expected) => {
    expect(candidatesOf(beats)).toEqual(expected);
  });

  test("are weighed by highlights, events that carry the plot, and beats", () => {
    // Even indexes keep any two from being neighbours, and ten chapters give a target of 3.
    const chapters = [0, 2, 4, 6, 8, 10, 12, 14, 16, 18].map((index) => ({ index }));
    const beats = (...names: DeconEmotionalBeat[]) =>
      labelsOf({ emotionalBeats: names.map((beat) => ({ beat, span: spanOf(0, 1) })) });
    const labels = new Map([
      [0, beats("上行")],
      [2, labelsOf({ highlightSpans: [spanOf(0, 5000)] })],
      [4, beats("拉扯", "推动")],
    ]);
    const facts = new Map([[6, factsWithKernel(spanOf(0, 10))]]);
    // Character counts go by position, not by index, so the second 100 belongs to chapter 2. Its
    // 5000 highlighted characters are capped at a density of 1 and earn 3 points. Chapter 6 has 2
    // for its event, chapter 0 has 1.5, and chapter 4 with 1 falls outside the target.
    const found = selectDeconSceneCandidates(chapters, { chapterChars: [100, 100, 100], labels, facts });
    expect(found).toEqual([2, 6, 0]);
  });
});

describe("the passage that is read closely", () => {
  const blocksOf = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ start: at * PARAGRAPH, end: (at + 1) * PARAGRAPH, lineCount: 1 }));
  // Holds paragraphs 2 to 17, so a label in paragraph 19 lies outside it.
  const chapter = { index: 3, charStart: 2 * PARAGRAPH, charEnd: 18 * PARAGRAPH };
  const at = (paragraph: number, length = 10) => spanOf(paragraph * PARAGRAPH + 5, paragraph * PARAGRAPH + 5 + length);

  // In the first case two highlights are equally long and the earlier wins. From paragraph 10 the
  // window takes 11, 9, 12, 8 and 13, which makes 6000 characters and the range 8 to 14, end
  // excluded. The middle of paragraphs 2 to 17 is 2 + floor(15 / 2) = 9.
  test.each([
    ["grows from the longest highlight, to the right first", [at(4), at(10, 20), at(12, 20)], at(3), [8, 14]],
    ["grows from the event that carries the plot when there is no highlight", [], at(6), [4, 10]],
    ["grows to one side at the chapter's end", [at(17)], undefined, [12, 18]],
    ["grows from the middle when nothing stands out, or what does lies elsewhere", [at(19)], undefined, [7, 13]],
  ])("%s", (_, highlightSpans, kernel, [paraStart, paraEnd]) => {
    const facts = kernel && factsWithKernel(kernel);
    const window = pickDeconSceneWindow(blocksOf(20), chapter, labelsOf({ highlightSpans }), facts);
    const range = { charStart: (paraStart ?? 0) * PARAGRAPH, charEnd: (paraEnd ?? 0) * PARAGRAPH };
    expect(window).toEqual({ chapterIndex: 3, ...range, paraStart, paraEnd });
  });

  test("is all of a short chapter, with paragraphs that reach over its edge, or a single long paragraph", () => {
    // The first and last paragraphs count only the 500 characters that lie in the chapter. Counted
    // in full, the window would reach 6000 before it took paragraph 6.
    const short = { index: 0, charStart: 500, charEnd: 6500 };
    const highlight = labelsOf({ highlightSpans: [at(1)] });
    expect(pickDeconSceneWindow(blocksOf(9), short, highlight, undefined)).toMatchObject({ paraStart: 0, paraEnd: 7 });
    // The peak paragraph is taken before the limit is looked at, so it is never cut.
    const unparted = [{ start: 0, end: 50_000, lineCount: 900 }];
    const long = { index: 0, charStart: 0, charEnd: 50_000 };
    expect(pickDeconSceneWindow(unparted, long, highlight, undefined)).toMatchObject({ charStart: 0, charEnd: 50_000 });
    expect(pickDeconSceneWindow([], long, undefined, undefined)).toBeUndefined();
  });

  test("keeps its own labels and what is said of the whole chapter", () => {
    const hooks = [at(1), at(2), at(4)].map((span) => ({ type: "other" as const, span }));
    // The exposition span runs from 1005 to 3005 and only partly lies in the window from 2000 to
    // 4000; touching it is enough to stay.
    const labels = labelsOf({ plotPhase: "释放", hooks, expositionSpans: [at(1, 2000), at(6)] });
    const window = { charStart: 2 * PARAGRAPH, charEnd: 4 * PARAGRAPH };
    const expected = { ...labels, hooks: hooks.slice(1, 2), expositionSpans: [at(1, 2000)] };
    expect(labelsWithinWindow(labels, window)).toEqual(expected);
  });
});
