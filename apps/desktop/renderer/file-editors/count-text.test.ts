// @vitest-environment jsdom
import fc from "fast-check";
import { expect, test } from "vitest";
import { countMarkup, countText, EMPTY_STATS } from "./count-text";

// In the last row the quote keeps "don't" one word, while two hyphens in a row part "a--b" into
// two, which makes 5 words with "a" and "b".
test.each([
  ["", EMPTY_STATS],
  ["  \n \n", { ...EMPTY_STATS, totalChars: 5, lines: 3 }],
  ["你好 world", { chars: 7, totalChars: 8, cjkChars: 2, words: 3, lines: 1, paragraphs: 1 }],
  ["Hello\n\n\nWorld", { chars: 10, totalChars: 13, cjkChars: 0, words: 2, lines: 4, paragraphs: 2 }],
  ["a\n \nb don't a--b", { chars: 11, totalChars: 16, cjkChars: 0, words: 5, lines: 3, paragraphs: 2 }],
])("%j", (text, stats) => {
  expect(countText(text)).toEqual(stats);
});

test("one pass counts what these patterns find", () => {
  // The spread goes by code point, so "𠮷" stays one pick, yet it adds two to `chars` and nothing
  // to `cjkChars`.
  const letters = fc.constantFrom(..."林。　灯ﾊ가a1é'’- \n\t—𠮷");
  fc.assert(
    fc.property(fc.array(letters, { maxLength: 30 }), (found) => {
      const text = found.join("");
      const chars = text.replace(/\s/g, "").length;
      const cjkChars = text.match(
        /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff66-\uff9f\uac00-\ud7af]/g,
      )?.length;
      const western = text.match(/[A-Za-z0-9\u00c0-\u024f]+(?:['\u2019-][A-Za-z0-9\u00c0-\u024f]+)*/g)?.length;
      // A text that opens with blank lines yields an empty first block, which the filter drops.
      const paragraphs = text.split(/\n\s*\n/).filter((block) => block.trim()).length;
      expect(countText(text)).toMatchObject({
        chars,
        cjkChars: cjkChars ?? 0,
        words: (cjkChars ?? 0) + (western ?? 0),
        paragraphs,
      });
    }),
    { numRuns: 500 },
  );
});

test("only tags and comments are left out", () => {
  const texts = [
    "<!-- mat-chapter index=1 -->\n正文",
    '<p class="a">他</p>',
    "<林晚>走了",
    "a<b 而 c>d",
    "5 < 6\n\n他说：7 > 3",
  ];
  // "<林晚>" and "a<b 而 c>d" keep their brackets in the count: 6 and 7.
  expect(texts.map((text) => countMarkup(text).chars)).toEqual([2, 1, 6, 7, 9]);
});
