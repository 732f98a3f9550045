/*
 * Checks the text forms of the manuscript and the Word file against small books, mostly Chinese.
 * The cases cover titles that the text repeats, the numbering of chapters, the removal of
 * Markdown, and text that only looks like Markdown and has to survive.
 */
import { extractRawText } from "mammoth";
import { expect, it } from "vitest";
import { buildDocxPackage } from "./docx-package";
import { buildMarkdownManuscript } from "./markdown-manuscript";
import { buildPlainTextManuscript, stripMarkdownToText } from "./plain-manuscript";
import { crc32 } from "./zip";

it("puts chapters together, each with its title once", () => {
  const chapters = [
    { title: "风起", body: "---\norder: 1\n---\n\n# 风起\n\n　　雨停了。\n" },
    { title: "第十章 归来", body: "" },
    { title: "Chapter 1", body: "# Prologue\n\nRain." },
    { title: "灯", body: "---\n\n他醒来。\n\n---\n\n#\n\n灯灭了。" },
  ];
  // The front matter of the first chapter goes, but the "---" that opens the last one parts scenes
  // and stays. "Prologue" and "Chapter 1" do not contain each other, so both lines are kept.
  expect(buildMarkdownManuscript(chapters)).toBe(
    "# 风起\n\n　　雨停了。\n\n---\n\n# 第十章 归来\n\n---\n\n# Chapter 1\n\n# Prologue\n\nRain.\n\n---\n\n" +
      "# 灯\n\n---\n\n他醒来。\n\n---\n\n#\n\n灯灭了。",
  );
  // The last chapter is number 4, since chapters with a number of their own still raise the count.
  expect(buildPlainTextManuscript(chapters)).toBe(
    "第1章 风起\n\n　　雨停了。\n\n第十章 归来\n\nChapter 1\n\nPrologue\n\nRain.\n\n" +
      "第4章 灯\n\n---\n\n他醒来。\n\n---\n\n#\n\n灯灭了。",
  );
});

it("knows a chapter's title above its text, also where that says more or has no mark", () => {
  const chapters = [
    { title: "楔子", body: "# 楔子\n\n雪。" },
    { title: "风起", body: "# 第一章 风起\n\n雨。" },
    { title: "灯", body: "灯\n\n灯灭了。" },
    { title: "第三章", body: "## 第三章 归来\n\n　　他回来了。" },
    { title: "第四章 夜", body: "**第四章 夜**\n\n夜里下了雪。" },
    { title: "**第五章 井**", body: "# **第五章 井**\n\n井底有光。" },
    { title: "夜", body: "夜里下了雪。" },
    { title: "雪", body: "3月5日 夜里下了雪。\n\n他没有睡。" },
    { title: "尾声", body: "天亮了。" },
  ];
  // "楔子" is a named chapter and is not counted, so "灯" is number 2. "夜" and "雪" also occur in the
  // first sentence of their chapters, which must not be taken for a title.
  expect(buildPlainTextManuscript(chapters)).toBe(
    "楔子\n\n雪。\n\n第一章 风起\n\n雨。\n\n第2章 灯\n\n灯灭了。\n\n第三章 归来\n\n　　他回来了。\n\n第四章 夜\n\n夜里下了雪。\n\n第五章 井\n\n井底有光。\n\n第6章 夜\n\n夜里下了雪。\n\n第7章 雪\n\n3月5日 夜里下了雪。\n\n他没有睡。\n\n尾声\n\n天亮了。",
  );
  expect(buildMarkdownManuscript(chapters.slice(1, 3))).toBe("# 第一章 风起\n\n雨。\n\n---\n\n# 灯\n\n灯灭了。");
});

it.each([
  [
    ["", "第十二回 夜泊", "第二天的话", "GAME OVER"],
    ["第1章", "第十二回 夜泊", "第3章 第二天的话", "第4章 GAME OVER"],
  ],
  [
    ["Fog", "", "chapter Three"],
    ["Chapter 1: Fog", "Chapter 2", "chapter Three"],
  ],
])("counts the chapters that do not count themselves, in the language of the book: %j", (titles, lines) => {
  // With empty bodies a chapter is only its title line, so the split gives one entry for each
  // title.
  expect(buildPlainTextManuscript(titles.map((title) => ({ title, body: "" }))).split("\n\n")).toEqual(lines);
});

// Pairs of Markdown and the text expected from it. "&nope;" names no character and stays as
// written; marks inside code stay too.
it.each([
  ["## 潮信\n> 他说\n>\n> **走** *吧*", "潮信\n他说\n\n走 吧"],
  ["清单：\n\n- 灯\n- 油\n\n1. 不许点灯\n2. 不许回头", "清单：\n灯\n油\n\n1. 不许点灯\n2. 不许回头"],
  ['见[海图](a/b(1).png "图")，![灯](灯.png)还有<https://a.cn/x>', "见海图，还有https://a.cn/x"],
  ['<p class="a">一</p>\n<p>二<br/>三</p><!-- 待改 -->', "一\n\n二\n三"],
  ["雨 &amp; 风 &#20013; &nope;", "雨 & 风 中 &nope;"],
  ["行一  \n行二\\\n行三", "行一\n行二\n行三"],
  ["甲\n\n```\n【系统】\n  等级 3\n```\n\n乙", "甲\n\n【系统】\n  等级 3\n\n乙"],
  ["```\n# 面板\n- **力量** <3>\n```\n`a*b*c` \\`灯\\`", "# 面板\n- **力量** <3>\na*b*c `灯`"],
])("reads the Markdown %j", (markdown, text) => {
  expect(stripMarkdownToText(markdown)).toBe(text);
});

// The replacement in the second row turns "a<b>c" into "a≤c" before the test runs, since <b> is a
// real HTML tag and would be removed.
it.each([
  ["a lone bracket, and a quotation far below", "他在纸上写了 a < b。\n\n雨。\n\n“>”是什么意思？"],
  ["names in brackets", "<林晚>看着<系统>，a<b>c 是什么？".replace("<b>", "≤")],
  ["scene breaks", "一\n\n*\n\n二\n\n* * *\n\n三\n\n***\n\n四\n\n***\n\n五\n\n1.\n\n六\n\n- - -\n\n七"],
  ["sums and names", "2 * 3 * 4，用户_张三_上线，__init__文件_1"],
  ["indented lines that begin with a dash or number", "　　- 谁？\n　　1. 开门"],
])("leaves the author's text alone: %s", (_name, text) => {
  expect(stripMarkdownToText(text)).toBe(text);
});

// In the last piece the backslash protects the "&", so "&lt;" is not decoded to "<".
it("takes away the editor's backslashes, and keeps what they protect", () => {
  expect(stripMarkdownToText("\\*星\\* 1\\. \\[注\\](他) \\<b> C:\\\\x \\&lt;")).toBe(
    "*星* 1. [注](他) <b> C:\\x &lt;",
  );
});

it("writes a Word file that holds the same lines", async () => {
  const body = "“A & B” <林晚>\n\n\u0001坏\uFFFF字\uD800符 🏮";
  const docx = buildDocxPackage([{ title: "灯", body }]);
  const { value } = await extractRawText({ buffer: Buffer.from(docx) });
  // The extracted text has two line breaks after each paragraph, so the split leaves an empty last
  // entry, which is cut off. The control character, U+FFFF and the lone surrogate are gone, while
  // the lantern, a full surrogate pair, remains.
  expect(value.split("\n\n").slice(0, -1)).toEqual(["第1章 灯", "", "“A & B” <林晚>", "", "坏字符 🏮"]);
  // The well-known check value of CRC-32 for these nine digits.
  expect(crc32(new TextEncoder().encode("123456789"))).toBe(0xcbf43926);
});
