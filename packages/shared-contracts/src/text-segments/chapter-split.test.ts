/*
 * Checks how headings are read, from the single line up to the whole text. One table of sample
 * lines feeds two tests: the first expects a format and title for each line, the second gathers
 * the formats to see that no pattern goes without a sample. The later tests cut whole texts into
 * chapters, rate such cuts and pick heading candidates. They share no state that changes, so they
 * may run in any order.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { assessConfidence, extractHeadingCandidates, splitChapters } from "./chapter-split";
import { CHAPTER_HEADING_PATTERNS, readHeading } from "./heading-patterns";

/** One line of each kind, as novels write it. */
const headings: [line: string, format: string, title: string | null][] = [
  ["第一章 风起", "第X章·汉字数字", "风起"],
  ["第一章： 风起", "第X章·汉字数字", "风起"],
  ["## 第贰拾回　夜渡", "第X回·汉字数字", "夜渡"],
  ["第一章 ：风起", "第X章·汉字数字", "：风起"],
  ["第一章（上）", "第X章·汉字数字", "上）"],
  ["第12章", "第X章·阿拉伯数字", null],
  ["第廿三話 後記的開始", "第X话·汉字数字", "後記的開始"],
  ["尾聲", "尾声", null],
  ["第１２章", "第X章·全角数字", null],
  ["卷3 北境", "卷一·量词前置", "北境"],
  ["【第3章】风起", "【第X章】", "风起"],
  ["[第三卷] 风起", "[第X章]", "风起"],
  ["序章", "序章", null],
  ["最终章·归途", "最终章", "归途"],
  ["番外二篇 旧友", "番外（含番外N/番外篇）", "旧友"],
  ["外传", "外传", null],
  ["附录A 年表", "附录（含附录A/附录三）", "年表"],
  ["正文", "正文（正文起卷标记）", null],
  ["正文 第 3 章 风起", "第X章·阿拉伯数字", "风起"],
  ["第一卷 旧案 第十二章 井底", "第X章·汉字数字", "井底"],
  ["## 雪夜", "Markdown 标题", "雪夜"],
  ["Chapter 12: The Gate", "Chapter N", "The Gate"],
  ["CHAPTER XLIV.", "Chapter N", null],
  ["Chapter Twenty-One: The Gate", "Chapter N", "The Gate"],
  ["EPILOGUE", "Prologue/Epilogue", null],
  ["☆、雪夜", "☆、标题", "雪夜"],
  ["☆、第3章 雪夜", "第X章·阿拉伯数字", "雪夜"],
  ["☆ 第三章 雪夜 ☆", "第X章·汉字数字", "雪夜"],
  ["=== 第三章 雪夜 ===", "第X章·汉字数字", "雪夜"],
  ["**第三章 雪夜**", "第X章·汉字数字", "雪夜"],
  ["正文 第三章 雪夜 更新时间:2008-6-7 17:02:15 本章字数:2925", "第X章·汉字数字", "雪夜"],
  ["第三章 雪夜  2019-03-01 12:00", "第X章·汉字数字", "雪夜"],
  ["003 雪夜", "001 标题", "雪夜"],
  ["（一）入城", "（一）标题", "入城"],
  ["(12) 入城", "（1）标题", "入城"],
  ["十二、入城", "一、标题（汉字数字加顿号）", "入城"],
  ["二十三", "汉字数字独立行", null],
  ["2024", "纯数字独立行", null],
  ["下", "上/中/下", null],
  ["下篇 归途", "上篇/中篇/下篇", "归途"],
  ["2024年3月5日 雨", "2024年3月5日", "雨"],
  ["1998.12.1", "2024-03-05", null],
  ["3月5日 星期二 晴", "3月5日（日记体）", "晴"],
  ["3.14", "1. 标题（数字加点/顿号独立行）", "14"],
  ["Chapter 3: what now?", "Chapter N", "what now?"],
  ["XIV", "罗马数字 I/II/III", null],
  ["XV.", "罗马数字 I/II/III", null],
  ["TWENTY-ONE", "英文数字独立行", null],
  ["Ⅻ", "罗马数字 Ⅰ/Ⅱ/Ⅲ", null],
];

test.each(headings)("%s is a heading", (line, format, title) => {
  // Level, depth and number stay unchecked, since toMatchObject compares just the two fields named
  // here.
  expect(readHeading(line)).toMatchObject({ format, title });
});

test("every kind of heading is reached through its first character", () => {
  const simpleWords = ["序言", "前言", "楔子", "引子", "引言", "序幕", "开篇", "尾声", "后记", "终章"];
  // Twelve units in three digit styles, such as 第三章, 第3章 and 第３章, because the style is part of the
  // format's name.
  const units = [..."卷部章回节集话幕场篇辑册"].flatMap((unit) => [`第三${unit}`, `第3${unit}`, `第３${unit}`]);
  const lines = [...headings.map(([line]) => line), ...simpleWords, ...units];
  // Equality of the sets works both ways: a new pattern fails here until a sample line reaches it,
  // and a sample that is no longer read adds undefined.
  expect(new Set(lines.map((line) => readHeading(line)?.format))).toEqual(
    new Set([...CHAPTER_HEADING_PATTERNS.map(({ format }) => format), "Markdown 标题"]),
  );
});

// Near misses of the samples above: "第一章风起" lacks the gap, "第1２章" mixes two widths of digits, and
// "#第一章" has no space behind its mark.
test.each([
  "第一章风起",
  "第一章：",
  "第二回，他输了。",
  "第1２章",
  "第章",
  "楔子之后",
  "####### 第一章",
  "#第一章",
  "1234567",
  "他说完就走了。",
  "☆☆☆",
  "☆、☆、☆",
  "☆ 小剧场 ☆",
  "1998 年的雪夜",
  "300 人走进了城，没有人说话",
  "- 第三章 要改",
  "Chapters of my life",
  "Chapter 3 of his book was lost.",
  "One of them left",
])("%s is prose", (line) => {
  expect(readHeading(line)).toBeUndefined();
});

test("chapters begin at their headings, and what stands before the first is a chapter too", () => {
  // The volume has no text of its own before the first chapter, so that chapter starts at the
  // volume's line but keeps its own title and format.
  const text = "\r\n内容简介\r\n第一卷 北境\r\n第一章 风起\r\n　　雪落了一夜。\r\n  第二章\r\n　　天亮了。";
  const { chapters, confidence, matchedFormats } = splitChapters(text);
  expect(
    chapters.map(({ index, title, charStart, charEnd }) => [index, title, text.slice(charStart, charEnd)]),
  ).toEqual([
    [0, null, "\r\n内容简介\r\n"],
    [1, "风起", "第一卷 北境\r\n第一章 风起\r\n　　雪落了一夜。\r\n"],
    [2, null, "  第二章\r\n　　天亮了。"],
  ]);
  expect(matchedFormats).toEqual(["第X章·汉字数字"]);
  // Two openings are below SPLIT_HIGH_MIN_HITS, however evenly they lie.
  expect(confidence).toBe("low");

  // A blank text has no preface worth a chapter, while one without headings becomes a single
  // untitled chapter.
  expect(splitChapters(" \n　\n")).toEqual({ chapters: [], confidence: "low", matchedFormats: [] });
  expect(splitChapters("雪落了一夜。").chapters).toEqual([{ index: 0, title: null, charStart: 0, charEnd: 6 }]);
});

test("no character is lost between chapters", () => {
  const line = fc.constantFrom("第一章 风起", "序章", "  第3章", "", " ", "雪落了一夜。", "😀", "\r", "# 1、");
  fc.assert(
    fc.property(fc.array(line), (lines) => {
      const text = lines.join("\n");
      const { chapters } = splitChapters(text);
      const joined = chapters.map(({ charStart, charEnd }) => text.slice(charStart, charEnd)).join("");
      // The chapters must join up to the very end of the text. Blank lines before the first
      // opening may be left out: "\n第一章 风起\n雪落了一夜。" starts its chapter at 1.
      expect(text.endsWith(joined)).toBe(true);
      expect(text.slice(0, text.length - joined.length).trim()).toBe("");
    }),
  );
});

// Starting at 50 covers exactly 0.95 and is still high; starting at 100 covers 0.9. Lengths of
// 100, 100, 100, 100 and 600 stay under 8 times the median but are too uneven for high. With 20
// four times and then 920, the last exceeds 160, which means low.
test.each([
  ["high", [0, 300, 600]],
  ["high", [50, 350, 650]],
  ["medium", [100, 400, 700]],
  ["medium", [0, 100, 200, 300, 400]],
  ["low", [0, 500]],
  ["low", [0, 20, 40, 60, 80]],
] as const)("a thousand characters are cut with %s confidence at %j", (confidence, starts) => {
  expect(assessConfidence("字".repeat(1000), starts)).toBe(confidence);
});

test("short lines that open a block may be headings, unless somebody speaks", () => {
  const text = [
    "# 雪夜",
    "他推开门。",
    "无人应答",
    "",
    "楔子之后",
    "",
    "“谁？”他问，",
    "",
    "“走吧”",
    "",
    "“走”，他说",
    "",
    "* * *",
    "<!-- mat-chapter index=0 -->",
    "第三章 归途。",
    "",
    `${"长".repeat(31)}`,
  ].join("\n");
  expect(extractHeadingCandidates(text)).toEqual([
    { lineIndex: 0, text: "雪夜" },
    { lineIndex: 4, text: "楔子之后" },
    { lineIndex: 14, text: "第三章 归途。" },
  ]);
});
