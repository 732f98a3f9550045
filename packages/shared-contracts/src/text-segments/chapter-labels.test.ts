/*
 * Covers the way from a heading's numeral to the names a reader sees: numerals are read into
 * numbers, small books are turned into heading maps, and entries of those maps into full, short
 * and range labels. The helper headingsOf lays the chapters end to end, so that their spans fit
 * the joined text.
 */
import { expect, test } from "vitest";
import {
  buildChapterHeadings,
  chapterFullLabel,
  chapterRangeLabel,
  chapterShortLabel,
  joinChapterShortLabels,
} from "./chapter-labels";
import { parseChapterHeadingNumber } from "./heading-number";

// Null and 0 differ: the digit 0 reads as 0, while 零, an empty text and 一亿 read as null.
test.each([
  ["十", 10],
  ["二十", 20],
  ["一百零五", 105],
  ["一千二百三十四", 1234],
  ["叁拾伍", 35],
  ["两万", 20_000],
  ["廿三", 23],
  ["一百卅", 130],
  ["一万二千", 12_000],
  ["十万", 100_000],
  ["一〇一", 101],
  ["二三", 23],
  ["１２", 12],
  ["0012", 12],
  ["0", 0],
  ["零", null],
  ["", null],
  ["一亿", null],
  ["99999999999999999999", null],
])("reads %s as %s", (text, number) => expect(parseChapterHeadingNumber(text)).toBe(number));

/** Each chapter is a title and its text. */
function headingsOf(...chapters: [title: string | null, text: string][]) {
  let charStart = 0;
  const spans = chapters.map(([title, text], index) => {
    const span = { index, title, charStart, charEnd: charStart + text.length };
    charStart = span.charEnd;
    return span;
  });
  return buildChapterHeadings(chapters.map(([, text]) => text).join(""), spans);
}

test("a chapter is named by its heading line, else by its title, else by its place", () => {
  // A title is looked for in the first line only from two characters on: 灯火 is found in 夜里的灯火,
  // while the single 雨 is not and gives 《雨》. The line of 41 characters passes the limit of 40, so
  // the number 8 comes from the title instead.
  const headings = headingsOf(
    [null, "很久以前。\n"],
    ["风起", "## 第十二章 风起\n雨。\n"],
    ["归来", "【第１３回】\n雨。\n"],
    [null, "Chapter VII\n雨。\n"],
    ["灯火", "夜里的灯火\n雨。\n"],
    ["雨", "雨下了一夜。\n"],
    ["第 八 章", `${"长".repeat(41)}\n`],
    [null, "雨。"],
  );
  const labels = [...headings.values()].map((heading) => [
    chapterFullLabel(heading, heading.chapterIndex),
    chapterShortLabel(heading, heading.chapterIndex),
  ]);
  expect(labels).toEqual([
    ["简介（卷首）", "简介（卷首）"],
    ["第十二章 风起", "第 12 章"],
    ["【第１３回】", "第 13 章"],
    ["Chapter VII", "Chapter VII"],
    ["夜里的灯火", "夜里的灯火"],
    ["《雨》", "《雨》"],
    ["第 八 章", "第 8 章"],
    ["正文（无章标）", "正文（无章标）"],
  ]);
  // Alone, an untitled chapter is the text itself; it is front matter only when others follow.
  expect(headingsOf([null, "雨。"]).get(0)?.label).toBe("正文（无章标）");
  expect(chapterShortLabel(undefined, 4)).toBe("材料章 4");
});

test("several chapters are named together", () => {
  const headings = headingsOf([null, "第3章\n"], [null, "第4章\n"], [null, "第9章 夜\n"]);
  expect(chapterRangeLabel(headings, 0, 1)).toBe("第 3-4 章");
  expect(chapterRangeLabel(headings, 1, 1)).toBe("第 4 章");
  // The numbers go from 3 to 9 within two steps of position, so a range like 3-9 would promise
  // chapters that are not there.
  expect(chapterRangeLabel(headings, 0, 2)).toBe("从第3章到第9章 夜");
  expect(chapterRangeLabel(headings, 0, 5)).toBe("从第3章到材料章 5");
  expect(joinChapterShortLabels(["第 1 章", "第 3 章"])).toBe("第 1、3 章");
  expect(joinChapterShortLabels(["第二卷 第 1 章", "第二卷 第 3 章"])).toBe("第二卷 第 1、3 章");
  expect(joinChapterShortLabels(["第一卷 第 1 章", "第二卷 第 1 章"])).toBe("第一卷 第 1 章、第二卷 第 1 章");
  expect(joinChapterShortLabels(["第 1 章", "序章"])).toBe("第 1 章、序章");
  expect(joinChapterShortLabels([])).toBe("");
});
