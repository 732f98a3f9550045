/*
 * Writes small books as lists of lines, splits them with splitChapters and names the result with
 * buildChapterHeadings, so splitting and labelling are tested as one path. The first test looks at
 * titles that stand below their numbers, the table at the short labels that whole layouts lead to.
 * The constants and helpers at the top supply the building blocks that the table's rows combine.
 */
import { expect, test } from "vitest";
import { buildChapterHeadings } from "./chapter-labels";
import { splitChapters } from "./chapter-split";

const TEXT = "雪落了一夜，城里没有人说话。\n\n天亮时他推开了门。";

/** Each line that is not empty is a heading or a line as it stands; "…" is some text. */
const book = (...lines: string[]): string => lines.map((line) => (line === "…" ? TEXT : line)).join("\n\n");
/**
 * Both ends are included, and the lines of all numbers form one flat list: 1 to 3 with two lines
 * each gives six.
 */
const numbered = (from: number, to: number, heading: (number: number) => string[]): string[] =>
  Array.from({ length: to - from + 1 }, (_, at) => heading(from + at)).flat();

const chapters = numbered(1, 3, (n) => [`第${n}章 第${n}夜`, "…"]);
/**
 * The same headings with no text between them, as a contents page lists them.
 */
const contents = numbered(1, 3, (n) => [`第${n}章 第${n}夜`]);
const shortLabels = ["第 1 章", "第 2 章", "第 3 章"];
/**
 * With restart the second volume counts 1 and 2 again; without it the numbers run on to 3 and 4.
 * The first volume is the same in both.
 */
const inVolumes = (restart: boolean) => [
  ...["第一卷 旧案", "第1章 井底", "…", "第2章 灯火", "…"],
  ...["第二卷 北境", `第${restart ? 1 : 3}章 风雪`, "…", `第${restart ? 2 : 4}章 归途`, "…"],
];
/**
 * Numbers 1 and 2 occur in both volumes, so the volume has to tell the chapters apart.
 */
const volumeLabels = ["第一卷 第 1 章", "第一卷 第 2 章", "第二卷 第 1 章", "第二卷 第 2 章"];

test("a chapter's title may stand below its number", () => {
  const titlesOf = (below: (number: number) => string) => {
    const text = book(...numbered(1, 4, (n) => [`# 第${n}章`, below(n), "…"]));
    const { chapters } = splitChapters(text);
    // The numbers must come out right for each kind of line below them, also where no title is
    // found.
    expect([...buildChapterHeadings(text, chapters).values()].map(({ number }) => number)).toEqual([1, 2, 3, 4]);
    return chapters.map(({ title }) => title);
  };
  expect(titlesOf((n) => `第${n}夜雪`)).toEqual(["第1夜雪", "第2夜雪", "第3夜雪", "第4夜雪"]);
  expect(titlesOf((n) => `## 雪夜${n}`)).toEqual(["雪夜1", "雪夜2", "雪夜3", "雪夜4"]);
  // Titles need not differ: the same line below each number is still taken as a title.
  const english = book(...["I", "II", "III"].flatMap((number) => [`CHAPTER ${number}`, "The Gate", "…"]));
  expect(splitChapters(english).chapters.map(({ title }) => title)).toEqual(["The Gate", "The Gate", "The Gate"]);
  // One line that could be a title is not enough among sentences: 清晨 is not taken for chapter 2
  // either.
  expect(titlesOf((n) => (n === 2 ? "清晨" : "雪停了。"))).toEqual([null, null, null, null]);
  // Here a line feed falls inside a sentence. The first half ends without a full stop, yet it is
  // not taken for a title.
  expect(titlesOf(() => "雪落了一夜，城里没有人说\n话，他等到天亮才出门，街")).toEqual([null, null, null, null]);
});

// A chapter number that occurs once gives 第 N 章. A repeated one takes its volume in front or,
// without a volume, keeps its heading line, as in 第1章 风雪. A bare number before a title keeps its
// line too, while a number alone becomes 第 1 章. 简介（卷首） names an opening stretch without a title,
// such as a contents page. A volume directly above a chapter opens that chapter and gets no label;
// with a motto between them it has its own.
test.each<[what: string, lines: string[], labels: string[]]>([
  ["a contents page", ["目录", ...contents, ...chapters], ["简介（卷首）", ...shortLabels]],
  [
    "a contents page with page numbers, and a preface behind it",
    [...contents.map((line, at) => `${line}……${at * 9 + 1}`), "这是再版的序。", "…", ...chapters],
    ["简介（卷首）", ...shortLabels],
  ],
  ["a contents page at the end", [...chapters, "目录", ...contents, "本书由书局印行。"], shortLabels],
  [
    "a contents page with volumes",
    [...inVolumes(true).filter((line) => line !== "…"), "作者的话。", ...inVolumes(true)],
    ["简介（卷首）", ...volumeLabels],
  ],
  ["volumes on their own line", inVolumes(false), ["第 1 章", "第 2 章", "第 3 章", "第 4 章"]],
  ["numbers that begin anew in each volume", inVolumes(true), volumeLabels],
  ["a volume with a motto", ["第一卷 旧案", "灯下黑。", ...chapters], ["第一卷 旧案", ...shortLabels]],
  [
    "volumes in each heading",
    ["第一卷 旧案 第一章 井底", "…", "第一卷 旧案 第二章 灯火", "…", "第二卷 第一章 风雪", "…", "第二卷 第二章", "…"],
    volumeLabels,
  ],
  [
    "numbers that begin anew without volumes",
    ["第1章 井底", "…", "第2章 灯火", "…", "第1章 风雪", "…", "第3章 归途", "…"],
    ["第1章 井底", "第 2 章", "第1章 风雪", "第 3 章"],
  ],
  [
    "no gap behind the numbers",
    ["目录", ...numbered(1, 3, (n) => [`第${n}章夜${n}`]), ...numbered(1, 3, (n) => [`第${n}章夜${n}`, "…"])],
    ["简介（卷首）", ...shortLabels],
  ],
  [
    "no gap behind most numbers",
    numbered(1, 13, (n) => [n < 4 ? `第${n}章（上）` : `第${n}章夜${n}`, "…"]),
    numbered(1, 13, (n) => [`第 ${n} 章`]),
  ],
  [
    "bare numbers before titles of all kinds, and numbers in the text",
    [...numbered(1, 12, (n) => [`${n} ${n % 3 ? "夜雪" : "归来，"}！`, "三", "…"]), "一、二、三！", "…"],
    numbered(1, 12, (n) => [`${n} ${n % 3 ? "夜雪" : "归来，"}！`]),
  ],
  [
    "bare numbers behind a contents page",
    [...numbered(1, 13, (n) => [`${n} 夜雪`]), ...numbered(1, 12, (n) => [`${n} 夜雪`, "…"])],
    ["简介（卷首）", ...numbered(1, 12, (n) => [`${n} 夜雪`])],
  ],
  ["years as headings", ["# 1937", "…", "# 1945", "…", "# 1949", "…"], ["第 1937 章", "第 1945 章", "第 1949 章"]],
  ["numbers of which one is missing", ["1", "…", "2", "…", "4", "…"], ["第 1 章", "第 2 章", "第 4 章"]],
  [
    "padded numbers without a gap",
    numbered(1, 12, (n) => [`${String(n).padStart(3, "0")}夜雪`, "…", "300个人走了。"]),
    numbered(1, 12, (n) => [`${String(n).padStart(3, "0")}夜雪`]),
  ],
  [
    "no gap behind the volumes",
    [...numbered(1, 2, (n) => [`第一卷第${n}章 夜`, "…"]), ...numbered(1, 2, (n) => [`第二卷第${n}章`, "…"])],
    volumeLabels,
  ],
  ["sentences that speak of chapters", [...chapters, "第四章写完了", "第五章还没有写", "第六章呢？", "…"], shortLabels],
  ["each heading twice", numbered(1, 3, (n) => [`第${n}章 夜`, `第${n}章　夜`, "…"]), shortLabels],
  [
    "chapters that a website has divided",
    numbered(1, 3, (n) => [`第${n}章 夜（第1/2页）`, "…", `第${n}章 夜（第2/2页）`, "…"]),
    shortLabels,
  ],
  ["the chapter's heading on each page", numbered(1, 3, (n) => [`第${n}章 夜`, "…", `第${n}章 夜`, "…"]), shortLabels],
  [
    "a prologue and extras",
    ["楔子", "…", "正文", ...chapters, "番外一 旧友", "…", "番外二", "…"],
    ["楔子", ...shortLabels, "番外一 旧友", "番外二"],
  ],
  [
    "sections, lists and dates inside the chapters",
    numbered(1, 3, (n) => [
      `第${n}章`,
      "一",
      "…",
      "二",
      "…",
      "1. 买米",
      "2. 买油",
      "3月5日 晴",
      "第二回，他输了。",
      "…",
    ]),
    shortLabels,
  ],
  [
    "parts with bare numbers",
    ["第一部", "1", "…", "2", "…", "第二部", "1", "…", "2", "…"],
    ["第一部 第 1 章", "第一部 第 2 章", "第二部 第 1 章", "第二部 第 2 章"],
  ],
  [
    "English chapters",
    ["Part of the sea", "Chapter 1: The Gate", "…", "Chapter 2", "…", "CHAPTER 3", "…"],
    ["简介（卷首）", ...shortLabels],
  ],
  [
    "Markdown headings without numbers",
    ["# 旧案", "## 井底", "…", "### 一", "…", "## 灯火", "…", "# 北境", "## 风雪", "…", "## 楔子", "…"],
    ["井底", "灯火", "风雪", "楔子"],
  ],
  [
    "Markdown headings of which some have numbers",
    ["## 写在前面", "…", ...numbered(1, 3, (n) => [`## 第 ${n} 章 夜`, "…"]), "## 致谢", "…"],
    ["写在前面", ...shortLabels, "致谢"],
  ],
  [
    "chapters that stand on the lines of their headings",
    numbered(1, 3, (n) => [`第${n}章 ${"雪落了一夜。".repeat(40)}`]),
    shortLabels,
  ],
  ["volumes alone", ["第一卷 旧案", "…", "第二卷 北境", "…"], ["第一卷 旧案", "第二卷 北境"]],
  ["two chapters alone", ["第一卷 旧案", ...chapters.slice(0, 4)], ["第 1 章", "第 2 章"]],
])("%s", (_, lines, labels) => {
  const text = book(...lines);
  const { chapters } = splitChapters(text);
  // The list fixes the count and order of the chapters as well as their names: pages divided by a
  // website have six headings but give three labels.
  expect([...buildChapterHeadings(text, chapters).values()].map(({ shortLabel }) => shortLabel)).toEqual(labels);
  // Joined in order, the chapters must give the book back, so contents pages and prefaces belong
  // to some chapter and no text is covered twice.
  expect(chapters.map(({ charStart, charEnd }) => text.slice(charStart, charEnd)).join("")).toBe(text);
});
