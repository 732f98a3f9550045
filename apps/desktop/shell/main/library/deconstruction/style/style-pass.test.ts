/*
 * Checks the step that describes a book's style, from the whole pass down to its parts. The first
 * group runs the pass against a real record store with a scripted model and looks at the question
 * asked, the product, the report and the recorded state. The rest call the reply parser, the
 * sample collector and the excerpt selector directly, on books generated from lists of lengths.
 * Positions can thus be computed by hand: a paragraph number or a line number tells exactly which
 * piece was taken.
 */
import {
  type ChapterSpan,
  type DeconChapterLabels,
  type DeconSpan,
  type DeconStatsPayload,
  deconStylePayloadSchema,
  splitParagraphBlocks,
} from "@tessary/shared-contracts";
import { afterEach, describe, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { answerAboutNovel } from "../../../../../../../tests/support/novel-analyst";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import { selectDeconStyleExcerpt } from "./excerpt";
import { runDeconP4Style } from "./style-pass";
import { DECON_P4_STYLE_SYSTEM_PROMPT, renderDeconStyleStats } from "./style-prompt";
import { parseDeconStyleSectionsResponse } from "./style-report";
import { collectDeconStyleSamples } from "./style-samples";

const updatedAt = "2031-01-01";
const none = { count: 0, min: 0, avg: 0, max: 0, sigma: 0 };
/**
 * The style figures are chosen to show rounding in the prompt: 14 must appear as 14.0, 6.25 as 6.3
 * and 0.333 as 33.3%.
 */
const statistics: DeconStatsPayload = {
  book: {
    chapterCount: 3,
    charCount: 1800,
    chapterChars: none,
    highlightCount: 0,
    highlightChars: none,
    highlightIntervalChapters: none,
    hooksByType: {},
    transitionsByType: {},
    emotionalBeatsByType: {},
    infoGapByType: {},
    foreshadowPlantedCount: 0,
    foreshadowDensityPer10k: 0,
    expositionChars: none,
    hookToKernelChapterSpan: none,
  },
  arcs: [],
  styleStats: {
    sentenceChars: { count: 40, min: 2, avg: 14, max: 51, sigma: 6.25 },
    paragraphChars: none,
    dialogueLineRatio: 0.333,
  },
};
const labelsWith = (...highlightSpans: DeconSpan[]) => labelsOf({ highlightSpans });

describe("the pass", () => {
  let desk: DeconstructionDesk;
  afterEach(() => desk.close());
  // Stores the statistics as well, because the pass refuses to run without them.
  const open = async (novel?: string) => {
    desk = await openDeconstructionDesk({ novel, dimensions: ["style"] });
    const { jobId, records } = desk;
    records.upsertDeconProduct({ jobId, pass: "p3b", unit: "stats", payload: statistics, updatedAt });
  };
  const run = () => runDeconP4Style(desk.jobId, desk.newDeps());
  const stored = () => desk.records.getDeconProduct(desk.jobId, "p4:style", "all");
  const state = () => desk.records.getDeconPassState(desk.jobId, "p4:style", "all");

  // A book whose paragraphs are parted by a single line break must yield an excerpt just as long
  // and as exactly anchored as one with blank lines.
  test.each(["\n\n", "\n"])("describes a book once, paragraphs parted by %j", async (parting) => {
    await open(sampleNovel({ chapters: 3, charactersPerChapter: 2500 }).replaceAll("\n\n", parting));
    desk.answer = (question) => answerAboutNovel(question);
    // The model's 11 sections are fewer than the 14 of the card, since statistics and excerpt are
    // filled in without it. The three samples come from the first, middle and last chapter of the
    // only arc.
    expect(await run()).toMatchObject({ status: "done", stats: { llmSections: 11, samples: 3, droppedSections: 0 } });
    expect(desk.questions[0]?.user).toMatch(/^【机械统计.*\n- 句子长度：均值 14\.0 字（最短 2 \/ 最长 51，离散度 6\.3/);
    expect(desk.questions[0]?.user).toContain("〔第 1 章至第 3 章 · 第 2 章（弧中）〕");

    const payload = deconStylePayloadSchema.parse(stored()?.payload);
    const [anchor] = payload.excerptAnchors;
    // Removes the fence around the excerpt, so that its bare length can be held against the
    // anchor.
    const excerpt = payload.sections.excerpt?.replace(/^```text\n|\n```$/g, "") ?? "";
    expect(excerpt.length).toBe((anchor?.charEnd ?? 0) - (anchor?.charStart ?? 0));
    expect(excerpt.length).toBeGreaterThanOrEqual(800);
    // Chapter markers of the stored text must reach neither the reader nor the model.
    expect(excerpt + desk.questions[0]?.user).not.toContain("mat-chapter");
    const report = desk.records.getDeconReport(desk.jobId, "style_report", "all");
    expect(report).toMatchObject({ dimension: "style", anchors: [anchor] });
    expect(report?.contentMd).toMatch(/^# 《小说》风格拆解报告\n## ① 声音画像\n\n.+\n\n## ② 机械统计\n\n- 句子长度/);

    // The second run finds its product still valid and does not ask again, hence one question in
    // all.
    expect(await run()).toMatchObject({ status: "done", stats: { llmSections: 0 } });
    expect(desk.questions).toHaveLength(1);
    // A stored product that differs from what the job would now give, here in the title, counts as
    // stale. The next run asks once more and puts the right payload back.
    const changed = { ...payload, bookTitle: "别的书" };
    const { jobId } = desk;
    desk.records.upsertDeconProduct({ jobId, pass: "p4:style", unit: "all", payload: changed, updatedAt });
    await run();
    expect([desk.questions.length, stored()?.payload]).toEqual([2, payload]);
  });

  // The first reply parses but holds nothing usable: the voice is blank, and the statistics are
  // not the model's to write. The second is broken off by the token limit.
  test.each([
    ['{"sections":{"voice":" ","stats":"12"}}', "风格分析输出不可解析为可用节 JSON——整体拒收（不硬给风格卡）"],
    [
      { text: "{", finishReason: "length" as const },
      "风格分析输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）——已挂起（不落半程产物）",
    ],
  ])("stores nothing of the reply %j", async (reply, message) => {
    await open();
    desk.answer = () => reply;
    expect(await run()).toMatchObject({ status: "failed", message });
    // The failure shows in the state of the pass and in the job, and no half-finished product is
    // left behind.
    expect([stored(), state()?.status, desk.job().error]).toEqual([null, "failed", message]);
  });

  test("needs the statistics of the book", async () => {
    // Opened without the helper above, which would have stored the statistics.
    desk = await openDeconstructionDesk({ dimensions: ["style"] });
    const message = "p3b 统计族产物缺失（或形状坏）——风格维的机械统计原料依赖 p3b 先行";
    expect(await run()).toMatchObject({ status: "failed", message });
    // The check comes before the model is asked, so a missing prerequisite costs no call.
    expect(desk.questions).toEqual([]);
  });
});

test("takes the sections that a model may write", () => {
  // The last line of the prompt is its own example of a reply. The parser must accept it whole, so
  // prompt and parser cannot drift apart unnoticed.
  const example = DECON_P4_STYLE_SYSTEM_PROMPT.split("\n").at(-1) ?? "";
  expect(parseDeconStyleSectionsResponse(example)).toMatchObject({ dropped: 0 });
  // Words around the JSON are ignored and blanks inside a value are kept. Three entries are
  // dropped: an unknown key, a key the model may not fill, and a value that is not text.
  const reply = '好的：{"sections":{"syntax":" 短句 ","voice":"冷","plot":"无","excerpt":"抄","info":3}}。';
  expect(parseDeconStyleSectionsResponse(reply)).toEqual({ sections: { syntax: " 短句 ", voice: "冷" }, dropped: 3 });
  // No JSON, braces in the wrong order, sections that are no record, and a record without one
  // permitted section are refused alike.
  for (const refused of ["", "}{", '{"sections":[]}', '{"sections":{"stats":"1"}}'])
    expect(parseDeconStyleSectionsResponse(refused)).toBeUndefined();
  expect(renderDeconStyleStats(statistics.styleStats).split("\n").at(-1)).toBe("- 对话行占比：33.3%");
});

/** Chapters of paragraphs of the given lengths. */
function bookOf(...lengths: number[][]) {
  // Two line feeds follow every paragraph, so the gap between neighbours is 2 characters and a
  // chapter's end lies after its last gap. Paragraph numbers run on through the whole book and do
  // not restart in a chapter.
  let derived = "";
  const chapters = lengths.map((paragraphs, index): ChapterSpan => {
    const charStart = derived.length;
    derived += paragraphs.map((length) => `${"字".repeat(length)}\n\n`).join("");
    return { index, title: null, charStart, charEnd: derived.length };
  });
  return { derived, chapters, blocks: splitParagraphBlocks(derived) };
}
type Book = ReturnType<typeof bookOf>;

/**
 * from and to are paragraph numbers of the book, to being exclusive. The span ends with the last
 * character of its last paragraph and leaves out the gap after it.
 */
const spanOf = ({ blocks }: Book, chapterIndex: number, from: number, to = from + 1): DeconSpan => ({
  chapterIndex,
  charStart: blocks[from]?.start ?? 0,
  charEnd: blocks[to - 1]?.end ?? 0,
  paraStart: from,
  paraEnd: to,
});

describe("samples", () => {
  /** Each chapter has lines of ten characters. */
  function sample(lineCounts: readonly number[], arcs: readonly [number, number][], highlightIn?: number) {
    let derived = "";
    const chapters = lineCounts.map((count, index): ChapterSpan => {
      const charStart = derived.length;
      // Nine characters and a line feed make ten. Chapter and line number stand at the front of
      // each line, so a sample shows where it was taken.
      const lines = Array.from({ length: count }, (_, at) => `${`第${index}章`}${at}`.padEnd(9, "字"));
      derived += `第${index + 1}章 风起\n${lines.join("\n")}\n`;
      return { index, title: null, charStart, charEnd: derived.length };
    });
    const { charStart = 0 } = chapters[highlightIn ?? 0] ?? {};
    const span = { chapterIndex: highlightIn ?? 0, charStart: charStart + 27, charEnd: charStart + 36 };
    const labels = highlightIn === undefined ? [] : [[highlightIn, labelsWith({ ...span, paraStart: 0, paraEnd: 1 })]];
    const samples = collectDeconStyleSamples(
      { derived, shortLabel: (index) => `${index}`, material: { chapters } },
      arcs.map(([fromChapter, toChapter]) => ({ fromChapter, toChapter })),
      new Map(labels as [number, DeconChapterLabels][]),
    );
    return samples.map(({ label, text }) => ({ label, text, lines: text.split("\n") }));
  }

  test("are whole lines from where arcs begin, turn and end, and from the climax on", () => {
    const samples = sample(
      [5000, 3, 300, 400],
      [
        [0, 0],
        [1, 3],
      ],
      3,
    );
    expect(samples.map(({ label }) => label)).toEqual([
      "0至0 · 0（弧首）",
      "1至3 · 1（弧首）",
      "1至3 · 2（弧中）",
      "1至3 · 3（弧尾）",
      "高潮对照 · 3（爽点段峰值章）",
    ]);
    // The filling characters are taken out, which leaves chapter and line number.
    const ends = samples.map(({ lines }) => [lines[0], lines.at(-1)].map((line) => line?.replaceAll("字", "")));
    expect(ends).toEqual([
      ["第0章0", "第0章119"],
      ["第1章0", "第1章2"],
      ["第2章90", "第2章209"],
      ["第3章280", "第3章399"],
      ["第3章2", "第3章121"],
    ]);
  });

  test("come from the whole of a long book, and fit together", () => {
    const arcs = Array.from({ length: 83 }, (_, at): [number, number] => [at * 3, at * 3 + 2]);
    const samples = sample(Array(249).fill(200), arcs, 7);
    // Of the 83 arcs 16 are sampled at three places, and the climax adds one. The first and the
    // last arc are among them, as the labels below show.
    expect(samples).toHaveLength(16 * 3 + 1);
    expect([samples[0]?.label, samples.at(-2)?.label]).toEqual(["0至2 · 0（弧首）", "246至248 · 248（弧尾）"]);
    const length = samples.reduce((sum, { text }) => sum + text.length, 0);
    // With 49 samples the room is shared: together they come close to 15,000 characters but do not
    // pass it.
    expect([length > 14_000, length <= 15_000]).toEqual([true, true]);
  });
});

describe("the excerpt", () => {
  // Without labels the selector falls back on the longest paragraph of the middle chapter, which
  // is chapter 1 in the table below.
  const excerptOf = (book: Book, labels: Map<number, DeconChapterLabels> = new Map()) =>
    selectDeconStyleExcerpt(book.derived, book.blocks, book.chapters, labels);

  // First row: from the paragraph of 300 it adds 100 on the right, 100 on the left, then 500
  // rather than 900, and stops at 1006. Second row: 300 takes in 100, then 200, and ends at 100 +
  // 2 + 300 + 2 + 200 = 604, because the neighbours belong to other chapters. Third row: 2500
  // needs no growth and is cut.
  test.each<[string, number[][], [paraStart: number, paraEnd: number], number]>([
    ["grows to the nearer side, and to the right of two equals", [[9], [900, 100, 300, 100, 500], [9]], [2, 6], 0],
    ["stays in its chapter", [[500], [100, 300, 200], [500]], [1, 4], 604],
    ["is cut where it is too long", [[9], [2500, 9], [9]], [1, 2], 2000],
  ])("%s", (_, lengths, [paraStart, paraEnd], characters) => {
    const book = bookOf(...lengths);
    // Only the first row needs a highlight. Its longest paragraph is the one of 900, and the test
    // wants to start from paragraph 3.
    const seed = lengths[1]?.[0] === 900 ? new Map([[1, labelsWith(spanOf(book, 1, 3))]]) : undefined;
    const excerpt = excerptOf(book, seed);
    expect(excerpt?.anchor).toMatchObject({ chapterIndex: 1, paraStart, paraEnd });
    // 0 means that the row does not check the length.
    if (characters > 0) expect(excerpt?.text).toHaveLength(characters);
  });

  test("is where the most highlights are, of equals in the first chapter as a text", () => {
    const book = bookOf(...Array.from({ length: 3 }, () => [900, 900]));
    // Chapters 1 and 2 have highlights of 900 characters each, and chapter 0, entered last, has
    // none. The tie goes to chapter 1, the first in the map.
    const labels = new Map([
      [1, labelsWith(spanOf(book, 1, 3))],
      [2, labelsWith(spanOf(book, 2, 4))],
      [0, labelsWith()],
    ]);
    // 900 characters are already above the minimum, so the passage does not grow and its anchor
    // equals the highlight.
    expect(excerptOf(book, labels)?.anchor).toEqual(spanOf(book, 1, 3));
    // With neither labels nor chapters there is no place to start from.
    expect(excerptOf({ ...book, chapters: [] })).toBeUndefined();
  });
});
