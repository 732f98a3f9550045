/*
 * Tests the way from paragraphs of a book to anchored entries: which paragraphs are recalled or
 * sampled, how they are shown, how a reply is read, and which entries survive the check against
 * the text. bookOf builds a small book of two chapters for this, without a model or files.
 */
import { splitParagraphBlocks } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { blocksOverlapping } from "../pass-frame/anchors";
import { buildDeconRecallEntries } from "./recall-domains";
import { buildDeconRecallUserPrompt, parseDeconRecallResponse } from "./recall-prompt";
import { recallByWords, sampleParagraphs } from "./recalled-paragraphs";

/** `texts` in two chapters, the first of which has `inFirst` paragraphs. */
function bookOf(texts: readonly string[], inFirst = texts.length) {
  const derived = texts.join("\n\n");
  const blocks = splitParagraphBlocks(derived);
  // Where the second chapter begins. When the first takes all paragraphs there is no such block,
  // and the second chapter is empty at the end of the text.
  const middle = blocks[inFirst]?.start ?? derived.length;
  const chapters = [
    { index: 0, charStart: 0, charEnd: middle },
    { index: 1, charStart: middle, charEnd: derived.length },
  ];
  return { derived, blocks, blocksOverlapping: blocksOverlapping.bind(null, blocks), material: { chapters } };
}
const numbersOf = (paragraphs: readonly { paraIndex: number }[]) => paragraphs.map(({ paraIndex }) => paraIndex);

test("recalls what speaks of it most in each part of the book: a name weighs as much as two words", async () => {
  const recall = async (texts: string[]) => numbersOf(await recallByWords(bookOf(texts), ["王国", "帝国"], ["白茅渡"]));
  // Paragraph 0 says its word three times and still counts. The name that is split between
  // paragraphs 3 and 4 is found in neither.
  expect(await recall(["王国王国王国", "白茅渡", "没有", "名字断在白茅", "渡口", "帝国"])).toEqual([0, 1, 5]);
  const pairs = Array.from({ length: 40 }, (_, at) => ["王国帝国没有", at < 20 ? "王国和白茅渡" : "没有没有没有"]);
  // Each pair fills one of the forty parts of the book. In the first twenty, two words score 2 and
  // lose to a word and a name with 1 + 2 = 3; in the others just the first paragraph scores.
  expect(await recall(pairs.flat())).toEqual(pairs.map((_, at) => (at < 20 ? at * 2 + 1 : at * 2)));
});

test("shows of a chapter without blank lines those that speak of it", async () => {
  const rain = "雨".repeat(400);
  const lines = [rain, "王国到此为止。", "帝国从这里开始。", rain, rain, "再往北还是帝国。"];
  const textOf = async (text: string) => (await recallByWords(bookOf([text]), ["王国", "帝国"], []))[0]?.text;
  // Three lines of 400 characters take the text over the 600 that are shown whole. The two
  // neighbouring lines of rain shrink to a single mark.
  expect(await textOf(lines.join("\n"))).toBe("……\n王国到此为止。\n帝国从这里开始。\n……\n再往北还是帝国。");
  // Left as they are: the first is long but has no line breaks to choose by, the second is short
  // enough.
  for (const whole of [lines.join(""), "王国到此为止。\n雨停了。"]) expect(await textOf(whole)).toBe(whole);
});

test.each([
  [79, [0, 2, 4], 78],
  [40, [0, 1, 2], 39],
  [3, [0, 1, 2], 2],
])("takes its sample of %i paragraphs evenly", (count, first, last) => {
  const sample = numbersOf(sampleParagraphs(bookOf(Array.from({ length: count }, (_, at) => `第${at}段`))));
  expect([sample.slice(0, 3), sample.at(-1)]).toEqual([first, last]);
});

const texts = Array.from({ length: 20 }, (_, at) => `第 ${at} 段说的话。`);
const book = bookOf(texts, 15);
/**
 * All twenty fit into the sample; 13 is taken out to stand for a paragraph the model never saw.
 * Paragraphs 0 to 14 lie in the first chapter.
 */
const shown = sampleParagraphs(book).filter(({ paraIndex }) => paraIndex !== 13);

// Ends are exclusive, so [12, 15] is looked up at 12 and 14 and passes over the absent 13, while
// [12, 14] ends at 13 and takes the good range down with it. [14, 16] runs from the first chapter
// into the second and loses just itself.
test.each([
  ["a range over a paragraph that was not shown", [[12, 15]], undefined, [[12, 15]]],
  [
    "a range that ends at one",
    [
      [12, 14],
      [1, 2],
    ],
    undefined,
    undefined,
  ],
  ["an empty range", [[12, 12]], undefined, undefined],
  [
    "a range over two chapters beside a good one",
    [
      [14, 16],
      [1, 2],
    ],
    undefined,
    [[1, 2]],
  ],
  ["a quotation laid out anew", [[1, 2]], "第1段 说的话", [[1, 2]]],
  ["a quotation from elsewhere", [[1, 2]], "第2段说的话", undefined],
])("keeps only entries that the text bears out: %s", (_, ranges, quote, expected) => {
  const paraRanges = ranges.map(([start = 0, end = 0]) => ({ start, end }));
  const { entries, droppedNoAnchor } = buildDeconRecallEntries(
    "world",
    [{ name: "甲", summary: "乙", paraRanges, quote }],
    shown,
    book.derived,
  );
  expect(entries[0]?.anchors.map(({ paraStart, paraEnd }) => [paraStart, paraEnd])).toEqual(expected);
  expect(droppedNoAnchor).toBe(expected ? 0 : 1);
});

test("takes thirty entries, and shows the two ends of a long paragraph", () => {
  const recalled = Array.from({ length: 35 }, (_, at) => ({
    name: `条目${at}`,
    summary: "有",
    paraRanges: [{ start: 1, end: 2 }],
    quote: undefined,
  }));
  expect(buildDeconRecallEntries("tone", recalled, shown, book.derived)).toMatchObject({ droppedOverflow: 5 });
  const [paragraph] = sampleParagraphs(bookOf([`${"头".repeat(300)}中${"尾".repeat(300)}`]));
  const prompt = buildDeconRecallUserPrompt("tone", paragraph ? [paragraph] : []);
  // 601 characters are one more than is shown, so the single one in the middle gives way.
  expect(prompt).toContain(`【P0】${"头".repeat(300)}……${"尾".repeat(300)}\n\n`);
});

test("reads what it can of a reply", () => {
  const good = {
    name: "漕帮",
    summary: "行会",
    paraRanges: [
      { start: 1, end: 2 },
      { start: "1", end: 2 },
    ],
    quote: " ",
  };
  // Of four entries one is left: the others have an empty name, no list of ranges, or are no
  // object. The good one loses its range with a start in quotes, and its blank quote.
  const reply = `好的：${JSON.stringify({ entries: [good, { ...good, name: "" }, { ...good, paraRanges: 3 }, 4] })}`;
  expect(parseDeconRecallResponse(reply)).toEqual([
    { name: "漕帮", summary: "行会", paraRanges: [{ start: 1, end: 2 }], quote: undefined },
  ]);
  expect(parseDeconRecallResponse('{"entries":{}}')).toBeUndefined();
});
