/*
 * Runs the chapter labelling pass against a desk with scripted model answers, and checks the
 * stored labels, the unit states, the stats and the questions asked. The tests cover resuming
 * without asking twice, dropping what the text does not bear out, merging the parts of a long
 * chapter, and the ways a run can stop.
 */
import { afterEach, describe, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { labelChapter } from "../../../../../../../tests/support/novel-analyst/craft";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import { runDeconP3a } from "./chapter-labels-pass";
import { readDeconChapterLabels } from "./read-labels";

let desk: DeconstructionDesk;
const open = async (options?: DeskOptions) => {
  desk = await openDeconstructionDesk(options);
};
afterEach(() => desk.close());

const storedLabels = () => readDeconChapterLabels(desk.records, desk.jobId);
const stateOf = (unit: string) => desk.records.getDeconPassState(desk.jobId, "p3a", unit)?.status;

// Covers paragraphs parted by a blank line and by a single line break, which must lead to the same
// counts.
test.each(["\n\n", "\n"])("labels a novel whose paragraphs are parted by %j, and pays for it once", async (parting) => {
  const novel = sampleNovel({ chapters: 4, charactersPerChapter: 800 }).replaceAll("\n\n", parting);
  await open({ novel });
  // The pass looks the dictionary up by these two keys, so the entry has to be stored under the
  // job's own.
  const { materialRef, derivedHash } = desk.job();
  const entries = [{ name: "白茅渡", type: "place" as const, confidence: 1 }];
  desk.records.upsertDeconDictionary({ materialRef, derivedHash, entries });
  desk.answer = ({ user }) => JSON.stringify(labelChapter(user));
  expect(await runDeconP3a(desk.jobId, desk.deps)).toEqual({
    status: "done",
    stats: { chapters: 4, skipped: 0, labeled: 4, droppedNoAnchor: 0, droppedMalformed: 0, emptySegmentChapters: 0 },
  });
  const labels = await storedLabels();
  expect([...labels.values()].every(({ hooks }) => hooks.length > 0)).toBe(true);
  // The first line break ends the dictionary heading and the blank line closes the section, so
  // this pins both the entry's form and its place right before the chapter text.
  expect(desk.questions[0]?.user).toContain("\n白茅渡 | place\n\n【本章正文");

  expect(await runDeconP3a(desk.jobId, desk.newDeps())).toMatchObject({ status: "done", stats: { skipped: 4 } });
  // Replaces the stored labels of one chapter with others that the store accepts. The next run
  // does not take that row for finished work and labels the chapter again.
  const changed = { ...labels.get(2), plotPhase: null, hooks: [] };
  const row = { jobId: desk.jobId, pass: "p3a", unit: "2", updatedAt: "2031-01-01" };
  expect(desk.records.upsertDeconProduct({ ...row, payload: changed })).toBe(true);
  expect(await runDeconP3a(desk.jobId, desk.newDeps())).toMatchObject({ stats: { skipped: 3, labeled: 1 } });
  // Four questions in the first run, none in the second and one in the third.
  expect(desk.questions).toHaveLength(5);
  expect(await storedLabels()).toEqual(labels);
});

const paragraph = (at: number) => `第${at}段：柳四把钥匙压在碗底，出门去了。`;
/**
 * The heading is paragraph 0, so the text numbered 第0段 is paragraph 1 and the last one, 第3段, is
 * paragraph 4.
 */
const shortNovel = ["第一章 开门", ...Array.from({ length: 4 }, (_, at) => paragraph(at))].join("\n\n");
/**
 * The default quotation occurs in each paragraph after the heading, so an item using it there
 * fails for its range or shape, not for its words.
 */
const place = (start: number, end: number, quote = "柳四") => ({ paraRange: { start, end }, quote });

test("labels are kept where the text bears them out", async () => {
  await open({ novel: shortNovel });
  // The first hook has a space and a line break inside its quotation and is still found. The third
  // quotes 第2段, which stands in paragraph 3, outside the range it claims.
  desk.answer = () =>
    JSON.stringify({
      hooks: [
        { type: "other", ...place(1, 2, "柳四把 钥匙\n压在碗底") },
        { type: " 未知悬疑钩", ...place(1, 2) },
        { type: "未知悬疑钩", ...place(1, 2, "第2段") },
      ],
      transitions: "没有",
      emotionalBeats: [{ beat: "other", ...place(1, 2) }, { beat: "拉扯", ...place(2.5, 4) }, null],
      plotPhase: "高潮",
      highlightSpans: [place(2, 2), place(4, 6), place(2, 4)],
      expositionSpans: [{ paraRange: { start: 1, end: 2 } }],
      arcBoundary: { isCandidate: true, confidence: 0.5, signal: " " },
    });
  // Ten list entries are sent and five are well formed: two hooks and three highlights. The other
  // five and the unknown plot phase make 6 malformed, while the transitions given as plain text
  // add nothing. Of the five, one hook and one highlight find their place, which leaves 3 without
  // an anchor.
  expect(await runDeconP3a(desk.jobId, desk.deps)).toMatchObject({
    status: "done",
    stats: { labeled: 1, droppedMalformed: 6, droppedNoAnchor: 3 },
  });
  expect((await storedLabels()).get(0)).toMatchObject({
    hooks: [{ type: "other", span: { chapterIndex: 0, paraStart: 1, paraEnd: 2 } }],
    transitions: [],
    emotionalBeats: [],
    plotPhase: null,
    highlightSpans: [{ paraStart: 2, paraEnd: 4 }],
    expositionSpans: [],
    arcBoundary: { isCandidate: true, confidence: 0.5 },
  });
  expect(desk.logged).toContainEqual(expect.objectContaining({ chapterIndex: 0, dropped: 3 }));
});

describe("a chapter of several parts", () => {
  // Seven characters repeated 2000 times make a paragraph of about 14,000, long enough for a
  // chapter of three to be asked about in three parts.
  const long = (at: number) => `第${at}段：${"柳四出门去了。".repeat(2000)}`;
  const novel = ["一", "二", "三"].flatMap((number) => [`第${number}章 开门`, long(1), long(2), long(3)]).join("\n\n");
  const boundary = (isCandidate: boolean, confidence: number, signal: string) => ({ isCandidate, confidence, signal });

  test("has the labels of all", async () => {
    await open({ novel });
    const replies = [
      { plotPhase: "积蓄", hooks: [{ type: "other", ...place(1, 2) }], arcBoundary: boundary(false, 0.7, "甲") },
      { plotPhase: "释放", arcBoundary: boundary(true, 0.5, "乙") },
      { plotPhase: null, hooks: [{ type: "other", ...place(3, 4) }], arcBoundary: boundary(true, 0.5, "丙") },
    ];
    // The three scripted replies go to the parts of the first chapter; later questions get a reply
    // without labels, which still counts as an answer.
    desk.answer = (_, count) => JSON.stringify(replies[count] ?? { plotPhase: null });
    expect(await runDeconP3a(desk.jobId, desk.deps)).toMatchObject({ status: "done", stats: { labeled: 3 } });
    // The third part's null does not displace 释放. 甲 has the highest confidence but is no
    // candidate, and of 乙 and 丙, equal at 0.5, the earlier wins.
    expect((await storedLabels()).get(0)).toMatchObject({
      hooks: [{ span: { paraStart: 1 } }, { span: { paraStart: 3 } }],
      plotPhase: "释放",
      arcBoundary: { signal: "乙" },
    });
  });

  // A part with 301 items is over the limit by itself and is asked a second time before the unit
  // fails. With 150 a part, each reply passes, and the excess shows once all three are in.
  test.each([
    [301, 2, "第 1 章打标条目数 301 超过上限 300——为避免静默截断已挂起（材料可能异常，请人工检查）"],
    [150, 3, "第 1 章打标条目合并后共 450 条超过上限 300——为避免静默截断已挂起（材料可能异常，请人工检查）"],
  ])("is not cut down to the limit: %i labels a part", async (count, calls, message) => {
    await open({ novel });
    desk.answer = () => JSON.stringify({ highlightSpans: Array.from({ length: count }, () => place(1, 2)) });
    expect(await runDeconP3a(desk.jobId, desk.deps)).toMatchObject({ status: "failed", message });
    expect(desk.questions).toHaveLength(calls);
    // The failed chapter must leave no shortened set of labels in the store.
    expect([stateOf("0"), (await storedLabels()).size]).toEqual(["failed", 0]);
  });
});

test("a job that ends in the middle goes on from there", async () => {
  await open();
  // The first chapter is answered; from then on the replies are cut off by the token limit.
  desk.answer = (_, count) => (count === 0 ? '{"plotPhase":null}' : { text: "{", finishReason: "length" });
  expect(await runDeconP3a(desk.jobId, desk.deps)).toMatchObject({ status: "capped", stats: { labeled: 1 } });
  expect([stateOf("0"), stateOf("1"), stateOf("2")]).toEqual(["done", "capped", undefined]);
  // One question for the first chapter and two for the second, the repeat with twice the room. The
  // third chapter is not reached.
  expect(desk.questions.map(({ maxTokens }) => maxTokens)).toEqual([6144, 6144, 12_288]);

  await desk.restart();
  // Sound JSON, but with none of the label fields, so it is refused instead of being stored as a
  // chapter without labels.
  desk.answer = () => '{"synopsis":"柳四出门"}';
  const message = "第 2 章打标输出不可解析为 JSON 对象——整体拒收（不硬给标签）";
  expect(await runDeconP3a(desk.jobId, desk.newDeps())).toMatchObject({ status: "failed", message });

  // Neither the capped nor the failed attempt blocks the second chapter, and the first is not
  // asked about again.
  await desk.restart();
  desk.answer = () => '{"plotPhase":null}';
  expect(await runDeconP3a(desk.jobId, desk.newDeps())).toMatchObject({
    status: "done",
    stats: { skipped: 1, labeled: 2 },
  });
});

test("a chapter without paragraphs is passed over", async () => {
  // The separator ahead of the first heading becomes a chapter of its own, number 0, with nothing
  // in it to label.
  await open({ novel: `* * *\n\n${shortNovel}` });
  desk.answer = () => '{"plotPhase":null}';
  expect(await runDeconP3a(desk.jobId, desk.deps)).toMatchObject({
    status: "done",
    stats: { chapters: 2, labeled: 1, emptySegmentChapters: 1 },
  });
  // The chapter is passed over before its unit begins, so no state is recorded.
  expect(stateOf("0")).toBeUndefined();
});
