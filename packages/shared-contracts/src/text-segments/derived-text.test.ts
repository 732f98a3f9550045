/*
 * Checks that chapter positions survive the way from a plain text to its marked copy and back.
 * Fixed examples pin offsets, hand-set markers and paragraph numbers, while a property test
 * composes random texts, strips them and rebuilds their chapters.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  blocksOfRanges,
  composeDerivedText,
  rebuildChaptersFromMarkers,
  splitParagraphBlocks,
  stripChapterMarkerLines,
} from "./derived-text";

const byRule = { method: "regex", confidence: "low" } as const;

test("chapters of a composed text have their place and their paragraphs in it", () => {
  const text = "第一章 风起\n内容。\n第二章 云涌\n内容二。";
  // The line feed at 10 belongs to the first chapter. Each marker with its empty line takes 69
  // characters, so the second chapter starts at 80 + 69 = 149.
  const bounds = [
    { title: "风起", charStart: 0, charEnd: 11 },
    { title: "云涌", charStart: 11, charEnd: 22 },
  ];
  const { derived, chapters } = composeDerivedText(text, bounds, byRule);
  expect(derived).toBe(
    '<!-- mat-chapter index=0 title="风起" method=regex confidence=low -->\n\n第一章 风起\n内容。\n' +
      '<!-- mat-chapter index=1 title="云涌" method=regex confidence=low -->\n\n第二章 云涌\n内容二。',
  );
  // Without an empty line before it, the second marker belongs to the first paragraph.
  expect(chapters).toEqual([
    { index: 0, title: "风起", charStart: 69, charEnd: 80, paraStart: 0, paraEnd: 1, ...byRule },
    { index: 1, title: "云涌", charStart: 149, charEnd: 160, paraStart: 1, paraEnd: 2, ...byRule },
  ]);
});

const lines = fc.array(fc.constantFrom("", " ", "雨。", "第一章", "---", "　灯。"), { minLength: 1, maxLength: 30 });

test("a composed text without its marks is the text it was made from, and its chapters are found again", () => {
  fc.assert(
    fc.property(lines, fc.array(fc.nat(29)), (written, cuts) => {
      const text = written.join("\n");
      const starts = written.map((_, line) => written.slice(0, line).join("\n").length + (line > 0 ? 1 : 0));
      // Zero is always an edge, so the bounds cover the text from its start. A cut may exceed the
      // number of lines, hence the modulo.
      const edges = [...new Set([0, ...cuts.map((cut) => starts[cut % starts.length] ?? 0)])].sort((a, b) => a - b);
      const bounds = edges.map((charStart, at) => ({ title: null, charStart, charEnd: edges[at + 1] ?? text.length }));
      const { derived, chapters } = composeDerivedText(text, bounds, byRule);
      expect(stripChapterMarkerLines(derived)).toBe(text);
      // Rebuilding makes no chapter where only blanks follow a marker.
      const filled = chapters.filter(({ charStart, charEnd }) => derived.slice(charStart, charEnd).trim());
      const { chapters: found } = rebuildChaptersFromMarkers(derived);
      // `charStart` is left out: composing puts it right behind the marker's empty line,
      // rebuilding at the first line with text.
      expect(found.map(({ charEnd, paraStart, paraEnd }) => [charEnd, paraStart, paraEnd])).toEqual(
        filled.map(({ charEnd, paraStart, paraEnd }) => [charEnd, paraStart, paraEnd]),
      );
    }),
  );
});

test("marks set by hand count, wherever they stand and however little they say", () => {
  const derived =
    "楔子\n\n<!-- mat-chapter -->\n\n<!--mat-chapter index=7 title=雨夜 method=regex-->\n\n正文\n\n---\n\n完";
  // The bare marker has no text before the next one and yields no chapter, and the written index 7
  // gives way to 1. The untitled opening is manual, which makes the whole division manual.
  const { chapters, division } = rebuildChaptersFromMarkers(derived);
  expect(division).toEqual({ method: "manual", confidence: "manual" });
  expect(chapters).toMatchObject([
    { index: 0, title: null, method: "manual", confidence: "manual", paraStart: 0, paraEnd: 1 },
    { index: 1, title: "雨夜", method: "regex", confidence: "low", paraStart: 1, paraEnd: 3 },
  ]);
  expect(rebuildChaptersFromMarkers("正文")).toEqual({
    chapters: [],
    division: { method: "manual", confidence: "low" },
  });
});

test("a range between two paragraphs has none, and stands before the next", () => {
  // The blocks are [0, 1), [5, 8) and [10, 11). The range from 2 to 3 touches none, so both its
  // numbers are 1.
  const blocks = splitParagraphBlocks("甲\n\n\n\n乙乙乙\n\n丙");
  const ranges = [
    { charStart: 0, charEnd: 1 },
    { charStart: 2, charEnd: 3 },
    { charStart: 5, charEnd: 7 },
    { charStart: 6, charEnd: 11 },
    { charStart: 11, charEnd: 11 },
  ];
  expect(blocksOfRanges(blocks, ranges).map(({ paraStart, paraEnd }) => [paraStart, paraEnd])).toEqual([
    [0, 1],
    [1, 1],
    [1, 2],
    [1, 3],
    [3, 3],
  ]);
});
