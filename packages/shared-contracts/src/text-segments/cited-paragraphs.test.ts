/*
 * Checks how a long text is divided into portions of paragraphs, how these are numbered for
 * citing, and how a quote is found again. Paragraph ranges exclude their end, while chapters are
 * given as character offsets into the same text.
 */
import { expect, test } from "vitest";
import { buildBlockChapterMap, buildExtractSegments, isQuoteInSpan, numberedParagraphs } from "./cited-paragraphs";
import { splitParagraphBlocks } from "./derived-text";

const textOf = (...lengths: number[]) => lengths.map((length) => "雨".repeat(length)).join("\n\n");
const rangesOf = (segments: ReturnType<typeof buildExtractSegments>) =>
  segments.map(({ paraStart, paraEnd }) => [paraStart, paraEnd]);

test.each([
  {
    lengths: [10_000, 9_000, 5_000],
    expected: [
      [0, 1],
      [1, 3],
    ],
  },
  { lengths: [25_000], expected: [[0, 1]] },
  {
    lengths: [5, 25_000, 5],
    expected: [
      [0, 1],
      [1, 2],
      [2, 3],
    ],
  },
  { lengths: [9_000, 9_000], expected: [[0, 2]] },
])("paragraphs of $lengths characters are read in portions $expected", ({ lengths, expected }) => {
  // Without chapters the whole text is one range. 10,000 and 9,000 together pass the limit of
  // 18,000, so the second opens a new portion; twice 9,000 just fits.
  expect(rangesOf(buildExtractSegments(splitParagraphBlocks(textOf(...lengths)), []))).toEqual(expected);
});

test("portions keep to the chapters, and a paragraph on the edge of two is read with both", () => {
  // The blocks begin at 0, 4, 8 and 12, so the edge at 5 cuts through the second. Chapter 2 holds
  // nothing but a line break and yields no portion.
  const blocks = splitParagraphBlocks("甲甲\n\n乙乙\n\n丙丙\n\n丁丁");
  const chapters = [
    { index: 0, charStart: 0, charEnd: 5 },
    { index: 1, charStart: 5, charEnd: 7 },
    { index: 2, charStart: 7, charEnd: 8 },
    { index: 3, charStart: 8, charEnd: 10 },
  ];
  expect(rangesOf(buildExtractSegments(blocks, chapters))).toEqual([
    [0, 2],
    [1, 2],
    [2, 3],
  ]);
  // The last 0 means no chapter, as that block begins at 12, behind them all.
  expect(buildBlockChapterMap(blocks, chapters)).toEqual([0, 0, 3, 0]);
});

test("paragraphs carry the numbers that they have in the whole text", () => {
  const text = '甲\n\n乙\n<!-- mat-chapter index=1 title="丁" method=regex confidence=high -->\n\n丙';
  expect(numberedParagraphs(text, splitParagraphBlocks(text), { paraStart: 1, paraEnd: 3 })).toBe(
    "【P1】乙\n\n【P2】丙\n（本片段段落号范围 P1–P2；paraRange 只能引用该范围内实际出现的段落号）",
  );
});

test("a quote may be laid out anew, but not put together from two places", () => {
  const span = "先抑\u3000后扬，\n读者才会\u00a0痛快。别急。";
  expect(isQuoteInSpan("先抑后扬， 读者才会痛快。", span)).toBe(true);
  expect(isQuoteInSpan("先抑后扬。别急。", span)).toBe(false);
  // A blank quote shrinks to an empty string, which includes() would find in any text.
  expect(isQuoteInSpan(" \u3000", span)).toBe(false);
});
