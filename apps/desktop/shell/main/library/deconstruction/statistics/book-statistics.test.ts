/*
 * Checks the counting of a deconstructed novel from the bottom up: the figures of the book and its
 * arcs, the distribution beneath them, and the style measured on raw text. The first test builds
 * chapter figures from hand-made labels and facts and passes them through computeDeconStats. The
 * others call deconDistribution and measureStyle directly. The expected numbers are small enough
 * to be worked out by hand.
 */
import { expect, test } from "vitest";
import { arcsOf, factsOf, labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { shareText } from "../../../ground/text-thread/shared-text";
import { computeDeconStats } from "./book-statistics";
import { chapterFigures } from "./chapter-figures";
import { deconDistribution } from "./distribution";
import { measureStyle } from "./style-figures";

/**
 * What a distribution of no values looks like: zeros, not NaN or infinity.
 */
const NOTHING = { count: 0, min: 0, avg: 0, max: 0, sigma: 0 };
const span = (chapterIndex: number, length = 9) => ({
  chapterIndex,
  charStart: 10,
  charEnd: 10 + length,
  paraStart: 0,
  paraEnd: 1,
});

test("labels and facts are counted over the book and in each arc", () => {
  const hook = (chapter: number) => ({ type: "other" as const, span: span(chapter) });
  const kernel = (chapter: number) => ({ what: "雨停了", span: span(chapter), kernel: true });
  // Chapters 0, 1, 4 and 6 get no labels, so a chapter without them must count as zero and not
  // fail.
  const labelled = new Map([
    [2, labelsOf({ hooks: [hook(2)], plotPhase: "积蓄" })],
    [3, labelsOf({ hooks: [hook(3), hook(3)], highlightSpans: [span(3, 4), span(3, 8)] })],
    [5, labelsOf({ highlightSpans: [span(5, 6)], emotionalBeats: [{ beat: "拉扯", span: span(5) }] })],
    [7, labelsOf({ hooks: [hook(7)], expositionSpans: [span(7)] })],
  ]);
  const read = new Map([
    [2, factsOf({ events: [kernel(2)], infoGap: [{ type: "悬疑未知", span: span(2) }] })],
    [5, factsOf({ events: [{ what: "天亮了", span: span(5) }, kernel(5)] })],
    [6, factsOf({ foreshadowPlanted: [6, 6, 6].map((at) => ({ hint: "钥匙", span: span(at) })) })],
  ]);
  const sizes = [0, 1000, 2000, 2000, 2000, 2000, 3000, 3000];
  const { book, arcs } = computeDeconStats({
    chapters: sizes.map((size, index) => chapterFigures(index, size, labelled.get(index), read.get(index))),
    arcs: arcsOf([
      [0, 3],
      [4, 7],
    ]),
    text: shareText(""),
  });
  // Highlights lie in chapters 3, 3 and 5, so the intervals are 0 and 2. Three planted hints in
  // 15,000 characters make 2 per 10,000. Kernels stand in chapters 2 and 5: the hook of chapter 2
  // waits 0 chapters, the two of chapter 3 wait 2, and that of chapter 7 has no kernel after it
  // and drops out.
  expect(book).toMatchObject({
    chapterCount: 8,
    charCount: 15_000,
    chapterChars: { count: 8, min: 0, max: 3000 },
    highlightCount: 3,
    highlightChars: { min: 4, avg: 6, max: 8 },
    highlightIntervalChapters: { count: 2, min: 0, max: 2 },
    emotionalBeatsByType: { 拉扯: 1, 上行: 0 },
    infoGapByType: { 悬疑未知: 1, 爽感预期: 0 },
    foreshadowDensityPer10k: 2,
    expositionChars: { count: 1, avg: 9 },
    hookToKernelChapterSpan: { count: 3, min: 0, max: 2 },
  });
  expect(Object.entries(book.hooksByType).at(-1)).toEqual(["other", 4]);
  expect(Object.keys(book.hooksByType)).toHaveLength(12);
  expect(arcs).toMatchObject([
    { chapterCount: 4, charCount: 5000, hookCount: 3, highlightCount: 2, infoGapCount: 1, foreshadowPlantedCount: 0 },
    { chapterCount: 4, charCount: 10_000, hookCount: 1, highlightCount: 1, emotionalBeatCount: 1 },
  ]);
  expect(arcs[0]?.plotPhaseCounts).toEqual({ 拉仇恨: 0, 积蓄: 1, 释放: 0, 落袋为安: 0 });
});

test("a distribution is that of the whole population, however many values it has", () => {
  // The squared deviations add up to 32; over 8 values that is 4, and its root is 2. Dividing by 7
  // would fail here.
  expect(deconDistribution([2, 4, 4, 4, 5, 5, 7, 9])).toEqual({ count: 8, min: 2, avg: 5, max: 9, sigma: 2 });
  expect(deconDistribution([])).toEqual(NOTHING);
  // So many values cannot be spread into the arguments of Math.min without overflowing the stack.
  expect(deconDistribution(new Array(500_000).fill(3))).toMatchObject({ min: 3, max: 3, sigma: 0 });
});

test("the style of a text is measured without its marker lines", () => {
  expect(measureStyle("他来了。你呢？好！").sentenceChars).toMatchObject({ count: 3, min: 2, avg: 3, max: 4 });
  // The heading ends in no mark, so it runs into the first sentence: 3 + 2 + 4 = 9 characters. The
  // second mark of the ellipsis and the closing bracket become pieces of length 1.
  expect(measureStyle("第一章\n\n他走了……\n\n「走吧。」\n")).toMatchObject({
    sentenceChars: { count: 4, min: 1, max: 9 },
    paragraphChars: { count: 3, min: 3, max: 5 },
    dialogueLineRatio: 1 / 3,
  });
  const novel = "第一章 风起\n\n他走了。\n\n“走吧。”\n\n她没有说话，\n也没有回头。\n\n“等我——”\n";
  expect(measureStyle(novel).paragraphChars).toMatchObject({ count: 5, min: 4, max: 13 });
  // Single line breaks must give the same paragraphs. The break after the comma lies inside a
  // sentence and parts nothing, hence the longest paragraph of 6 + 1 + 6 = 13.
  expect(measureStyle(novel.replaceAll("\n\n", "\n"))).toMatchObject({
    paragraphChars: measureStyle(novel).paragraphChars,
  });
  expect(measureStyle("")).toEqual({ sentenceChars: NOTHING, paragraphChars: NOTHING, dialogueLineRatio: 0 });
});
