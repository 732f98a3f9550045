/*
 * Checks the reference checker on a small book built in memory, with an introduction and seven
 * titled chapters. `bookFrom` lays out text, spans and headings together, so they agree with each
 * other, and `missing` and `misnamed` spell out the remarks to expect. The table covers which
 * references are remarked on, and the last two tests cover anchors and books without numbers.
 */
import { buildChapterHeadings } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { checkChapterReferences } from "./chapter-reference-check";

/**
 * 风起 stands twice, as chapters 2 and 5, to give a title that points to no single chapter.
 */
const TITLES = ["开门", "风起", "空船", "归途", "风起", "旧账", "灯火"];

/** Chapters whose heading numbers begin with `first`, behind an introduction. */
function bookFrom(first: number, { isNumbered = true } = {}) {
  const headings = ["简介", ...TITLES.map((title, at) => (isNumbered ? `第${first + at}章 ${title}` : title))];
  let derived = "";
  const chapters = headings.map((heading, index) => {
    const charStart = derived.length;
    derived += `${heading}\n\n他出门去了。\n\n`;
    const title = index === 0 ? null : (TITLES[index - 1] ?? null);
    // Two paragraphs for each chapter, the end exclusive: index 3 has 6 to 8.
    const range = { charStart, charEnd: derived.length, paraStart: index * 2, paraEnd: index * 2 + 2 };
    return { index, title, ...range };
  });
  return { chapters, headings: buildChapterHeadings(derived, chapters) };
}

const book = bookFrom(1);
const check = (text: string, { chapters, headings } = book) => checkChapterReferences(text, chapters, headings);
const missing = (text: string) => `- 引用「${text}」在材料章标中不存在（材料「第N章」族章号 1-7）。`;
const misnamed = (text: string, label: string) => `- 引用「${text}」与材料章标不符：该标题的实际章标是「${label}」。`;

// A wrong number beside another chapter's title gives one remark, about the title: 第40章旧账 is not
// also listed as missing.
test.each([
  ["a right number, in any numerals", "第三章、第３章、第 3 章和【第3章】都在。", []],
  ["a right title", "第3章《空船》收得好，第3章 空船 也是。", []],
  ["only the ends of a range", "第1-7章，第1章到第7章，第2至第7章。", []],
  ["no reference", "第3、50章，第三节，第八千亿章。", []],
  ["a title that two chapters have", "第4章《风起》", []],
  ["a missing number, once", "见第130章。又见第130章，再见第一百三十章。", [missing("第130章")]],
  ["a missing number at the end of a paragraph", "见第130章\n\n旧账，", [missing("第130章")]],
  ["a missing end of a range", "第5-12章", [missing("第5-12章")]],
  ["a missing number in brackets", "见【第30章】", [missing("【第30章")]],
  ["another chapter's title in quotes", "第3章《旧账》里的“账”字", [misnamed("第3章《旧账》", "第6章 旧账")]],
  ["another chapter's title without quotes", "第40章旧账，", [misnamed("第40章旧账", "第6章 旧账")]],
])("finds %s", (_, text, remarks) => {
  const { contentMd, mismatches } = check(text);
  const section = ["【章引用校验】（自动核对材料章标——只标注，不改写正文）", ...remarks].join("\n");
  expect(contentMd).toBe(remarks.length > 0 ? `${text}\n\n---\n\n${section}` : text);
  expect(mismatches).toHaveLength(remarks.length);
});

test("leads to the chapters that were meant", () => {
  // The first two both mean 旧账 and give one anchor. 第99章 has no title to lead anywhere, and 空船
  // leads to chapter 3. Anchors follow the order of first mention, not that of the book.
  const { anchors } = check("第1章《旧账》，第2章《旧账》，第99章，第5章《空船》");
  const [oldDebts, emptyBoat] = [book.chapters[6], book.chapters[3]].map((chapter) => {
    const { index: chapterIndex, title: _, ...range } = chapter ?? { index: -1, title: null };
    return { chapterIndex, ...range };
  });
  expect(anchors).toEqual([oldDebts, emptyBoat]);
});

test("a book without chapter numbers is not checked", () => {
  expect(check("第99章《旧账》", bookFrom(1, { isNumbered: false }))).toMatchObject({ contentMd: "第99章《旧账》" });
});
