/*
 * Pins down the prompts that ask a model about a chapter or an arc, and the helpers that fill
 * them: quotations, the table of appearances and groups of like scenes. Facts are built over one
 * tiny text of three paragraphs, so that paragraph numbers and quotations can be checked by eye.
 * Whole prompts are compared literally, so a change of wording, order or blank lines in a builder
 * has to be repeated here.
 */
import { type DeconFacts, splitParagraphBlocks } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { factsOf, labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { buildDeconP4Appearances, castOf, findNameSpans } from "./appearances";
import { type ArcToStudy, buildDeconP4ArcPrompts, sliceQuote } from "./arc-prompt";
import { buildDeconP4ChapterUserPrompt, deconP4ChapterUnits } from "./chapter-prompt";
import { clusterDeconSameScenes } from "./like-scenes";

const derived = "第一章 开门\n\n柳四把钥匙\n压在碗底。\n\n雨停了。";
const blocks = splitParagraphBlocks(derived);
/**
 * The end is exclusive, so spanOf(1) is paragraph 1 alone and spanOf(1, 3) is paragraphs 1 and 2.
 * Prompts print the end inclusively, the latter as P1–P2.
 */
const spanOf = (paraStart: number, paraEnd = paraStart + 1) => {
  const [charStart, charEnd] = [blocks[paraStart]?.start ?? 0, blocks[paraEnd - 1]?.end ?? 0];
  return { chapterIndex: 0, charStart, charEnd, paraStart, paraEnd };
};
/**
 * Every character of the string becomes a person of its own, so "丙丙" records the same name twice.
 * What is passed in `more` replaces the defaults.
 */
const factsWith = (names: string, more: Partial<DeconFacts> = {}) =>
  factsOf({
    synopsis: "柳四出门",
    entities: [...names].map((name) => ({ name, type: "person", span: spanOf(1) })),
    ...more,
  });
const facts = factsWith("柳", {
  events: [
    { what: "柳四藏钥匙", span: spanOf(1), kernel: true },
    { what: "雨停", span: spanOf(1, 3) },
  ],
  foreshadowPlanted: [{ hint: "钥匙在碗底", span: spanOf(1) }],
  infoGap: [
    { type: "信息前置", span: spanOf(1) },
    { type: "悬疑未知", span: spanOf(2) },
  ],
});

test("a chapter is shown with what is known of it", () => {
  const labels = labelsOf({
    hooks: [{ type: "未知悬疑钩", span: spanOf(1) }],
    transitions: [{ type: "other", span: spanOf(2) }],
    emotionalBeats: [{ beat: "下行", span: spanOf(1, 3) }],
    plotPhase: "积蓄",
    highlightSpans: [spanOf(1)],
    expositionSpans: [spanOf(2)],
  });
  const shown = { chapterIndex: 0, paraStart: 1, paraEnd: 3 };
  const book = { derived, blocks };
  expect(buildDeconP4ChapterUserPrompt({ book, shown, facts, labels })).toEqual({
    windows: [shown],
    prompt: `【本章正文（每段开头用【P段落号】标记；段落号是全文档全局编号）】
【P1】柳四把钥匙
压在碗底。

【P2】雨停了。

【本章事实（前面的步骤提取好的标注，用来解读，不重做）】
- 章概要：柳四出门
- 事件：柳四藏钥匙〔核心事件〕（段落 P1–P1）
- 事件：雨停（段落 P1–P2）
- 伏笔埋点：钥匙在碗底（段落 P1–P1）
- 信息差标注：信息前置（段落 P1–P1）
- 信息差标注：悬疑未知（段落 P2–P2）

【本章标签（前面的步骤打好的标注，用来解读，不重做）】
- 钩子：未知悬疑钩（段落 P1–P1）
- 转折：other（段落 P2–P2）
- 情绪拍：下行（段落 P1–P2）
- 本章主导相位：积蓄
- 爽点段：段落 P1–P1
- 设定说明段：段落 P2–P2

（本片段段落号范围 P1–P2；paraRange 只能引用该范围内实际出现的段落号）`,
  });
  // With no labels given, the heading of that section has to go too, not just its lines.
  const bare = { book, shown, facts: undefined, labels: labelsOf() };
  expect(buildDeconP4ChapterUserPrompt(bare).prompt).not.toContain("标签");
});

test("only the first chapters win readers", () => {
  // The last index shows where the questions stop: at 7 of 8 chapters, at 11 of 30 because huoke
  // ends after twelve, and at 29 for qingxu, which runs to the end.
  const counts = [["huoke", 8] as const, ["huoke", 30] as const, ["qingxu", 30] as const];
  expect(counts.map(([dimension, chapters]) => deconP4ChapterUnits(dimension, chapters).at(-1))).toEqual([7, 11, 29]);
});

const shortLabel = (index: number) => `第 ${index + 1} 章`;

async function study(stored: Map<number, DeconFacts>, more: Partial<ArcToStudy> = {}) {
  const chapters = [0, 1, 2, 3].map((index) => ({ index, title: null, charStart: 0, charEnd: 0 }));
  const book = { derived, material: { chapters }, shortLabel, fullLabel: (index: number) => `第${index + 1}章 开门` };
  // Names are looked up in all stored chapters, also those outside the arc, because the table
  // tells where somebody first and last appears in the book.
  const { nameSpans = await findNameSpans(stored) } = more;
  const arc = { index: 1, title: "渡口", fromChapter: 1, toChapter: 3, chapterCount: 3, charCount: 2500 };
  return buildDeconP4ArcPrompts({
    dimensionId: "duizhao",
    arc: { ...arc, origin: "volume" },
    arcStat: undefined,
    facts: stored,
    nameSpans,
    book: book as unknown as ArcToStudy["book"],
    ...more,
  });
}

test("an arc is shown by what happens in it, with passages to cite", async () => {
  // Chapter 0 lies before the arc, yet sets the first appearance to 第 1 章. Chapter 2 has no facts
  // and must be shown as lacking them, not skipped.
  const stored = new Map([
    [0, factsWith("柳")],
    [1, facts],
    [3, factsWith("柳")],
  ]);
  const counts = { hookCount: 4, transitionCount: 3, highlightCount: 2, emotionalBeatCount: 5, infoGapCount: 2 };
  const size = { index: 1, fromChapter: 1, toChapter: 3, chapterCount: 3, charCount: 2500 };
  const chapterChars = { count: 0, min: 0, avg: 0, max: 0, sigma: 0 };
  // A phase counted zero times is left out of the prompt, so 拉仇恨 does not appear there.
  const plotPhaseCounts = { 拉仇恨: 0, 积蓄: 2, 释放: 1 };
  const arcStat = { ...size, ...counts, chapterChars, foreshadowPlantedCount: 1, plotPhaseCounts };
  const questions = await study(stored, { arcStat });
  expect(questions).toEqual([
    {
      windows: [spanOf(1), spanOf(1, 3), spanOf(1)],
      prompt: `【本弧信息：弧 1（渡口）——第 2 章 至 第 4 章】
【本弧统计（程序数出来的；数字照用，不重算）】
- 章数 3、约 3k 字
- 钩子 4 次、转折 3 次、爽点段 2 处、情绪拍 5 拍
- 信息差标注 2 处、伏笔埋点 1 处
- 章主导相位分布：积蓄×2、释放×1

【出场表（程序从各章事实汇总）】
- 柳：弧内出现第 2、4 章；全书首现 第 1 章、末现 第 4 章

【各章概要和引文（「」里是原文，后面的 @P 标出它所在的段落范围；结论可以引这个范围里的原文）】
第2章 开门概要：柳四出门
  · 事件：柳四藏钥匙〔核心〕「柳四把钥匙 压在碗底。」@P1–P1
  · 事件：雨停「柳四把钥匙 压在碗底。 雨停了。」@P1–P2
  · 伏笔埋点：钥匙在碗底「柳四把钥匙 压在碗底。」@P1–P1
  · 信息差：信息前置@P1、悬疑未知@P2
第3章 开门（无概要——该章无事实提取行）
第4章 开门概要：柳四出门

【同类场景候选（程序按出场人物相似归的组；是不是变奏、变在哪里，由你判断）】
- 组：第 2、4 章（共同人物：柳）

（结论的 paraRange 只能引上面带段落标记的原文，也就是引文后面 @P 标出的段落范围；章概要、信息差和统计数字不是原文，不能引）`,
    },
  ]);
  // Without statistics the counts read zero and the line of phases is missing, which is why a
  // blank line follows at once.
  const [fubi] = await study(new Map(), { dimensionId: "fubi" });
  expect(fubi?.prompt).toContain(
    "- 钩子 0 次、转折 0 次、爽点段 0 处、情绪拍 0 拍\n- 信息差标注 0 处、伏笔埋点 0 处\n\n",
  );
  expect(fubi?.prompt).toContain("（本弧没有登记到出场的人和物）");
});

test("an arc that is too long is shown in groups", async () => {
  // One synopsis of 30,000 characters fills a group, so the three chapters of the arc make three
  // questions. Chapter 0 is as long but outside the arc, and gets none.
  const long = factsWith("柳", { synopsis: "长".repeat(30_000) });
  const stored = new Map([0, 1, 2, 3].map((index) => [index, long]));
  const questions = await study(stored);
  expect(questions.map(({ prompt }) => /这一组是([^；]+)/.exec(prompt)?.[1])).toEqual([
    "第 2 章–第 2 章",
    "第 3 章–第 3 章",
    "第 4 章–第 4 章",
  ]);
});

test("a quotation is short", () => {
  const long = { chapterIndex: 0, charStart: 0, charEnd: 200, paraStart: 0, paraEnd: 1 };
  // The line breaks count towards the length before they are folded into one space: 1 + 2 + 77
  // characters are 80, and 79 remain.
  expect(sliceQuote(`雨\n\n${"停".repeat(300)}`, long)).toBe(`雨 ${"停".repeat(77)}`);
});

test("without blank lines a quotation is what the chapter says of the event", () => {
  // A single block of over 750 characters, so a quotation taken from its start would not reach the
  // event.
  const chapter = `第一章 开门\n${"雨停了。\n".repeat(150)}柳四出门。\n柳四把钥匙压在碗底。\n雨又下了。`;
  const whole = { chapterIndex: 0, charStart: 0, charEnd: chapter.length, paraStart: 0, paraEnd: 1 };
  // The line about the key shares five characters with the event (柳, 四, 碗, 钥, 匙), the one before
  // it just two. When nothing is shared, as with 天亮, the quotation starts at the beginning.
  expect(sliceQuote(chapter, whole, "柳四用碗藏钥匙")).toBe("柳四把钥匙压在碗底。 雨又下了。");
  expect(sliceQuote(chapter, whole, "天亮")).toMatch(/^第一章 开门 雨停了。/);
});

test("of a crowd the table shows those who appear most", async () => {
  // 丙 is the 26th of these 45 characters, so it can come first in the table just by its second
  // chapter. The cap of 40 lines then drops five names.
  const crowd = Array.from({ length: 45 }, (_, at) => String.fromCharCode(0x4e00 + at)).join("");
  const stored = new Map([
    [0, factsWith(crowd)],
    [1, factsWith("丙丙")],
  ]);
  const casts = [...stored].map(([index, found]) => castOf(index, found));
  const { lines, droppedForCap } = buildDeconP4Appearances(casts, await findNameSpans(stored), shortLabel);
  expect([lines.length, droppedForCap]).toEqual([40, 5]);
  expect(lines[0]).toBe("- 丙：弧内出现第 1、2 章；全书首现 第 1 章、末现 第 2 章");
});

// The threshold is 0.6. AB and ABC share 2 of 3 names and form a group; BC is as close to ABC, but
// ABC is taken by then and AB is what counts. In the fourth case the first cast is near enough to
// the other three, at 0.6, 0.6 and 0.8, yet no name is in all four, so no group is made. An empty
// cast joins none.
test.each([
  [["ABC", "ABCD"], [[0, 1, "ABC"]]],
  [["AB", "AC", ""], []],
  [["AB", "ABC", "BC"], [[0, 1, "AB"]]],
  [["ABCDE", "ABC", "CDE", "ABDE"], []],
  [
    ["A", "", "B", "A", "B"],
    [
      [0, 3, "A"],
      [2, 4, "B"],
    ],
  ],
])("of chapters with the casts %j, %j are alike", (casts, groups) => {
  const chapters = casts.map((names, index) => ({ index, names: new Set(names) }));
  const found = clusterDeconSameScenes(chapters);
  expect(found.map(({ chapters: members, sharedEntities }) => [...members, sharedEntities.join("")])).toEqual(groups);
});
