/*
 * Runs the craft pass against a desk with stored facts, arcs and scripted model answers, and reads
 * back results, products and unit states. A shared helper opens the desk and stores one event for
 * each chapter, so that arcs have a passage to quote. The tests cover what is asked and what is
 * skipped, units with nothing to show, the check of evidence for split arcs, the limit on
 * findings, and the failures that end a pass.
 */
import { deconFindingsSchema } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  type DeskOptions,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import type { ArcRange } from "../../../../../../../tests/support/deconstruction-products";
import { findCraft } from "../../../../../../../tests/support/novel-analyst/craft";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import { openPass } from "../pass-frame/open-pass";
import { runDeconP4Craft } from "./findings-pass";

/**
 * Each test opens its own desk and assigns it here, where the helpers and the closing step after
 * the test find it.
 */
let desk: DeconstructionDesk;
afterEach(() => desk.close());

const updatedAt = "2031-01-01";

/** A job whose passes before have run: each chapter has one event, which is its second paragraph. */
async function open({ arcs, ...options }: DeskOptions & { arcs?: ArcRange[] }) {
  // The options come last, so a test can replace the tier as well.
  desk = await openDeconstructionDesk({ tier: "fine", ...options });
  // The book is opened here only to learn where its paragraphs stand. The span of the stored event
  // needs real offsets, because the prompt quotes from them.
  const { book } = await openPass(desk.jobId, desk.deps, { pass: "p1b", unreadable: "" });
  for (const chapter of book.material.chapters) {
    const { index: chapterIndex } = chapter;
    const paraStart = book.blocksOverlapping(chapter).paraStart + 1;
    const block = book.blocks[paraStart] ?? { start: 0, end: 0 };
    const span = { chapterIndex, charStart: block.start, charEnd: block.end, paraStart, paraEnd: paraStart + 1 };
    desk.storeFacts(chapterIndex, {
      synopsis: "有人上门",
      entities: [{ name: "柳四", type: "person", span }],
      events: [{ what: "柳四出门", span }],
    });
  }
  if (arcs) desk.storeArcs(arcs);
}

const run = (dimension?: string) => runDeconP4Craft(desk.jobId, desk.newDeps(), dimension);
const findingsOf = (pass: string, unit: string) => {
  const payload = desk.records.getDeconProduct(desk.jobId, pass, unit)?.payload;
  return payload === undefined ? undefined : deconFindingsSchema.parse(payload);
};
const stateOf = (pass: string, unit: string) => desk.records.getDeconPassState(desk.jobId, pass, unit)?.status;

/**
 * `end` is exclusive, as in the ranges the model replies with: paragraph 7 alone is 7 to 8.
 */
const finding = (start: number, end: number, quote: string) => ({
  insight: "用小事埋下大事",
  elaboration: "读者没有留意，所以后来才惊。",
  evidence: [{ paraRange: { start, end }, quote }],
  craftHint: null,
});

// With single line breaks the chapters have no blank lines to part their paragraphs, and the
// counts must come out the same.
test.each(["\n\n", "\n"])("studies chapters, then arcs, and pays once: paragraphs parted by %j", async (parting) => {
  const novel = sampleNovel({ chapters: 4, charactersPerChapter: 800 }).replaceAll("\n\n", parting);
  await open({
    novel,
    dimensions: ["qingxu"],
    arcs: [
      [0, 1],
      [2, 3],
    ],
  });
  desk.answer = ({ system = "", user }) => JSON.stringify(findCraft(system, user));
  // Six units are four chapters and two arcs. Each arc fits into one question, hence two arc
  // groups.
  const counted = { dimensions: 1, units: 6, arcGroups: 2, droppedEvidence: 0, droppedMalformed: 0 };
  expect(await run("qingxu")).toMatchObject({ status: "done", stats: { ...counted, analyzed: 6 } });
  const units = ["ch:0", "ch:1", "ch:2", "ch:3", "arc:0", "arc:1"];
  expect([...new Set(desk.events.map(({ unit }) => unit))]).toEqual(units);
  expect(units.map((unit) => findingsOf("p4:qingxu", unit)?.findings.length)).not.toContain(0);

  const first = findingsOf("p4:qingxu", "ch:0");
  // The stored products answer for all six units, so the second run puts no question.
  expect(await run("qingxu")).toMatchObject({ status: "done", stats: { skipped: 6, analyzed: 0 } });
  const changed = { jobId: desk.jobId, pass: "p4:qingxu", unit: "ch:0", updatedAt };
  // Overwriting the product of one chapter makes that unit alone be asked again, while the other
  // five are still skipped.
  desk.records.upsertDeconProduct({ ...changed, payload: { findings: [], synthesis: "" } });
  expect(await run("qingxu")).toMatchObject({ status: "done", stats: { skipped: 5, analyzed: 1 } });
  // Six questions in the first run, none in the second and one in the third.
  expect(desk.questions).toHaveLength(7);
  expect(findingsOf("p4:qingxu", "ch:0")).toEqual(first);
});

test("without arcs the chapters are studied all the same, and not again", async () => {
  await open({ dimensions: ["qingxu"] });
  desk.answer = () => '{"findings":[],"synthesis":"先压后放"}';
  const message = "p3b 弧切分产物缺失（或形状坏）——弧级问题单无通读单元，请先跑完 p3b";
  expect(await run("qingxu")).toMatchObject({ status: "failed", message, stats: { analyzed: 3 } });
  // Without arcs there is no arc to name, so the failure is recorded under arc:0. The three
  // chapters studied before keep their products.
  expect([stateOf("p4:qingxu", "arc:0"), desk.job().status]).toEqual(["failed", "failed"]);

  // The second arc lies beyond the three chapters of the novel. It gets no question and is stored
  // with an empty record, which makes four questions in all and two units analyzed.
  desk.storeArcs([
    [0, 2],
    [7, 9],
  ]);
  await desk.restart();
  expect(await run("qingxu")).toMatchObject({ status: "done", stats: { skipped: 3, analyzed: 2 } });
  expect(desk.questions).toHaveLength(4);
  expect(findingsOf("p4:qingxu", "arc:1")).toEqual({ findings: [], synthesis: "" });
});

test("an arc of which no passage can be shown, and a chapter without paragraphs, cost nothing", async () => {
  // The line of asterisks before the first heading counts as chapter 0 and has no paragraph to
  // analyze. The arc covers just that chapter.
  await open({ novel: "* * *\n\n第一章 开门\n\n柳四出门去了。", dimensions: ["qingxu"], arcs: [[0, 0]] });
  // Replaces the facts stored by `open`, so that the arc has no event left to quote.
  desk.storeFacts(0);
  desk.answer = () => '{"synthesis":"平"}';
  const stats = { units: 3, analyzed: 1, emptyUnits: 1, emptyArcUnits: 1 };
  expect(await run()).toMatchObject({ status: "done", stats });
  // Both units are given up before they begin, so neither leaves a state behind.
  expect([stateOf("p4:qingxu", "ch:0"), stateOf("p4:qingxu", "arc:0")]).toEqual([undefined, undefined]);
});

/** One arc of three chapters, each of which takes a question of its own. */
async function openLongArc() {
  await open({ dimensions: ["fubi"], arcs: [[0, 2]] });
  const { materialRef, derivedHash } = desk.job();
  for (const row of desk.records.listDeconChapterFacts(materialRef, derivedHash)) {
    // The synopses come to 85,000 characters, more than the 80,000 that one question about an arc
    // may hold.
    const synopsis = "长".repeat(row.chapterIndex < 2 ? 30_000 : 25_000);
    desk.records.upsertDeconChapterFacts({ ...row, facts: { ...row.facts, synopsis } });
  }
}

test("evidence stands in a passage of the question that was answered", async () => {
  await openLongArc();
  const citable = ({ user }: { user: string }) => {
    // Takes the first quotation of the prompt and the paragraph where it starts, so the finding
    // cites something the question really shows.
    const [, quote = "", paragraph] = /「(.+?)」@P(\d+)/.exec(user) ?? [];
    return finding(Number(paragraph), Number(paragraph) + 1, quote);
  };
  desk.answer = (question, count) => {
    const [first = question] = desk.questions;
    // The second and third answers also cite the passage of the first question. It is real text
    // but was not shown to them, so of five findings two are dropped and three stay.
    const findings = [citable(question), ...(count > 0 ? [citable(first)] : [])];
    // The empty synthesis in the middle must not leave a gap: the stored text is the first and the
    // third, parted by one blank line.
    return JSON.stringify({ findings, synthesis: ["甲", "", "丙"][count] });
  };
  expect(await run("fubi")).toMatchObject({
    status: "done",
    stats: { arcGroups: 3, analyzed: 1, droppedNoAnchorFindings: 2, droppedEvidence: 2 },
  });
  expect(findingsOf("p4:fubi", "arc:0")).toMatchObject({ findings: [{}, {}, {}], synthesis: "甲\n\n丙" });
  expect(desk.logged).toContainEqual(expect.objectContaining({ unit: "arc:0", dropped: 2, droppedEvidence: 2 }));
});

// 41 findings break the limit within one reply, which is asked for twice before the pass fails. 25
// are allowed in each reply, but the three groups together make 75.
test.each([
  [41, 2, "p4:fubi arc:0 findings 条数 41 超过上限 40——为避免静默截断已挂起（材料或输出契约异常，请人工检查）"],
  [25, 3, "p4:fubi arc:0 分组 findings 合计 75 条超过上限 40——为避免静默截断已挂起"],
])("too many findings are not cut down to the limit: %i a reply", async (count, calls, message) => {
  await openLongArc();
  // The limit counts findings as they arrive, before their evidence is checked, so the invented
  // quotation does not matter here.
  desk.answer = () => JSON.stringify({ findings: Array.from({ length: count }, () => finding(0, 1, "没有")) });
  expect(await run("fubi")).toMatchObject({ status: "failed", message });
  expect(desk.questions).toHaveLength(calls);
  expect([stateOf("p4:fubi", "arc:0"), findingsOf("p4:fubi", "arc:0")]).toEqual(["failed", undefined]);
});

test("calls that come to nothing end the pass", async () => {
  await open({ dimensions: ["huoke"] });
  desk.answer = () => ({ text: '{"findings":[', finishReason: "length" });
  const cutOff = "p4:huoke ch:0 问题单输出因 token 上限截断（finishReason=length，已升帽重试一次仍截断）";
  expect(await run("huoke")).toMatchObject({ status: "failed", message: `${cutOff}——已挂起（不落半程产物）` });

  await desk.restart();
  desk.answer = () => "我看不出来。";
  const unreadable = "p4:huoke ch:0 问题单输出不可解析为 JSON 对象——整体拒收（不硬给 findings）";
  expect(await run("huoke")).toMatchObject({ status: "failed", message: unreadable });

  await desk.restart();
  // An unregistered dimension fails before the number of dimensions is noted, which is why it
  // stays 0.
  const unknown = "维度 style2 不在手艺粒度登记（DECON_P4_GRANULARITY）——job 维度子集与目录漂移";
  expect(await run("style2")).toMatchObject({ status: "failed", message: unknown, stats: { dimensions: 0 } });
});

test("a job of style alone has no craft to study", async () => {
  // Style is not among the craft dimensions, so the list is empty and the pass is done without a
  // question.
  desk = await openDeconstructionDesk({ dimensions: ["style"] });
  expect(await run()).toMatchObject({ status: "done", stats: { dimensions: 0, units: 0 } });
});
