/*
 * Tests chunking on two levels: a property run over random mixes of prose, emoji, blanks and scene
 * breaks checks what must hold for a chapter of any shape, and fixed examples pin the exact cuts.
 * The examples use sentences of known length, so the expected lengths follow from the target of
 * 400, the maximum of 500 and the floor of 50.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import {
  buildChunkIndexText,
  CHUNK_FLOOR_CHARS,
  CHUNK_MAX_CHARS,
  chapterChunkSchema,
  chunkChapter,
} from "./chapter-chunks";

/**
 * The full stop counts, so sentence(100) is exactly 100 characters long.
 */
const sentence = (length: number) => `${"雪".repeat(length - 1)}。`;
const lengths = (text: string) => chunkChapter(text).map((chunk) => chunk.text.length);

test("a chapter is divided without losing a character or tearing one", () => {
  const piece = fc.constantFrom(
    "雪落了一夜。",
    "「你好。」",
    "他说",
    "😀".repeat(150),
    "a".repeat(99),
    "𠮷",
    "…",
    "\n",
    "\n\n",
    "\r\n",
    "\n* * *\n",
    "\n\n---\n\n",
    "　",
    " ",
  );
  fc.assert(
    fc.property(fc.array(piece, { maxLength: 60 }), (pieces) => {
      const text = pieces.join("");
      let end = 0;
      let between = "";
      chunkChapter(text).forEach((chunk, index) => {
        expect(chapterChunkSchema.parse(chunk).index).toBe(index);
        expect(chunk.text).toBe(text.slice(chunk.charStart, chunk.charEnd));
        expect(chunk.text).toMatch(/^(?:[^\uD800-\uDFFF]|[\uD800-\uDBFF][\uDC00-\uDFFF])+$/);
        // A short last chunk is joined to the one before it along with the blanks between them, so
        // the maximum alone is no upper bound.
        expect(chunk.text.length).toBeLessThan(CHUNK_MAX_CHARS + CHUNK_FLOOR_CHARS + pieces.length * 2);
        between += text.slice(end, chunk.charStart);
        end = chunk.charEnd;
      });
      expect(between + text.slice(end)).toMatch(/^[\s*-]*$/);
    }),
  );
});

test("whole paragraphs are gathered until a chunk is long enough", () => {
  const chapter = Array.from({ length: 9 }, () => sentence(100)).join("\n\n");
  // Four paragraphs and the three gaps between them make 4 × 100 + 3 × 2 = 406, the first length
  // to reach 400.
  expect(chunkChapter(chapter).map(({ paraStart, paraEnd, text }) => [paraStart, paraEnd, text.length])).toEqual([
    [0, 4, 406],
    [4, 8, 406],
    [8, 9, 100],
  ]);
  expect(lengths(`${sentence(300)}\n\n${sentence(250)}`)).toEqual([300, 250]);
});

test("a chunk stops at a scene break, which has no paragraph number", () => {
  // The last * * * directly follows a line of text, so it belongs to a two-line paragraph and is
  // no break.
  expect(chunkChapter("\t雪停了。 \n\n---\n\n　　天亮了。\n* * *")).toEqual([
    { index: 0, paraStart: 0, paraEnd: 1, charStart: 1, charEnd: 5, text: "雪停了。" },
    { index: 1, paraStart: 1, paraEnd: 2, charStart: 13, charEnd: 25, text: "　　天亮了。\n* * *" },
  ]);
  expect(chunkChapter(" \n\n***\n")).toEqual([]);
});

test("a long paragraph is cut where a sentence ends", () => {
  expect(lengths(sentence(250) + sentence(250))).toEqual([500]);
  expect(lengths(sentence(250) + sentence(251))).toEqual([250, 251]);

  const greeting = `${"雪".repeat(300)}「你好。」`;
  // The greeting is 305 long. 他 behind the closing quote carries the sentence on to 308; in the
  // next case 「 ends it at 305.
  expect(lengths(`${greeting}他说。${sentence(250)}`)).toEqual([308, 250]);
  expect(lengths(`${greeting}「再见。」${sentence(250)}`)).toEqual([305, 255]);
  expect(lengths(`${greeting}${sentence(250)}`)).toEqual([500, 55]);
});

test("a sentence without an end is cut anywhere, but not through a character", () => {
  const cut = (text: string) => chunkChapter(text).map((chunk) => [chunk.text.length, chunk.degenerate]);
  // The third piece, one character long, is under the floor and joins the second: 500 + 1.
  expect(cut("雪".repeat(1001))).toEqual([
    [500, true],
    [501, true],
  ]);
  // Offset 500 falls inside an emoji's surrogate pair, so the cut moves back to 499.
  expect(cut(`雪${"😀".repeat(300)}`)).toEqual([
    [499, true],
    [102, true],
  ]);
  expect(cut(`${"雪".repeat(600)}。\n\n${sentence(60)}`)).toEqual([
    [500, true],
    [101, true],
    [60, undefined],
  ]);
});

test("the synopsis heads the indexed text", () => {
  expect(buildChunkIndexText("雪停了。", " 林风入城 ")).toBe("[梗概：林风入城]\n雪停了。");
  expect(buildChunkIndexText("雪停了。", "  ")).toBe("雪停了。");
});
