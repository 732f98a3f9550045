/*
 * Runs the whole pass on small novels written for the purpose and looks at the products it leaves
 * in the records. The desk supplies the job, the dependencies and the logs of events and
 * questions. Running the pass again on the same job shows what is reused, what is made anew and
 * what a pause leaves undone.
 */
import { type DeconArcsPayload, type DeconStatsPayload, deconStatsPayloadSchema } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { openPass } from "../pass-frame/open-pass";
import { checkChapterReferences } from "../reports/chapter-reference-check";
import { runDeconP3b } from "./arc-pass";

let desk: DeconstructionDesk;
afterEach(() => desk.close());

/**
 * The payload is cast and not checked, so the type is the caller's claim.
 */
const productOf = <Payload>(unit: string) =>
  desk.records.getDeconProduct(desk.jobId, "p3b", unit)?.payload as Payload | undefined;

test("a novel is cut at its volumes and counted, once", async () => {
  // With its heading each chapter has three lines of text, one of them speech, hence the dialogue
  // ratio of 1/3 below.
  const body = `${"雨下了一夜。".repeat(3000)}\n\n“走吧。”`;
  const headings = [
    "正文 第一卷 风起",
    "第一章 一部手机",
    "第二章 三篇文章",
    "第二卷 云涌",
    "第三章 灯火",
    "第四章 归途",
  ];
  desk = await openDeconstructionDesk({ novel: headings.map((heading) => `${heading}\n\n${body}`).join("\n\n") });
  // Facts for a single chapter are enough: the pass counts one row and gets by without the others.
  desk.storeFacts(1);

  const done = { status: "done", stats: { chapters: 6, arcs: 2, arcSource: "volume", labelRows: 0, factsRows: 1 } };
  expect(await runDeconP3b(desk.jobId, desk.deps)).toEqual(done);
  const cut = productOf<DeconArcsPayload>("arcs");
  expect(cut?.arcs).toMatchObject([
    { title: "第一卷 风起", fromChapter: 0, toChapter: 2 },
    { title: "第二卷 云涌", fromChapter: 3, toChapter: 5 },
  ]);
  const statistics = productOf<DeconStatsPayload>("stats");
  expect(statistics?.arcs.map(({ charCount }) => charCount)).toEqual(cut?.arcs.map(({ charCount }) => charCount));
  expect(statistics?.styleStats.dialogueLineRatio).toBeCloseTo(1 / 3);

  const writtenAt = () => desk.records.listDeconProducts(desk.jobId).map(({ unit, updatedAt }) => [unit, updatedAt]);
  const before = writtenAt();
  // A clock set to 2040 would show in `updatedAt` if the second run wrote either product again.
  const later = { ...desk.newDeps(), now: () => new Date("2040-01-01") };
  expect(await runDeconP3b(desk.jobId, later)).toEqual(done);
  expect(writtenAt()).toEqual(before);
  // Units are announced in both runs, also when their product is only reused.
  expect(desk.events.map(({ unit }) => unit)).toEqual(["arcs", "stats", "arcs", "stats"]);
  expect(desk.questions).toEqual([]);

  // A stored product that has been emptied is not taken over: the next run cuts the book again and
  // arrives at the same arcs.
  const row = { jobId: desk.jobId, pass: "p3b", unit: "arcs", updatedAt: "2031-01-01" };
  desk.records.upsertDeconProduct({ ...row, payload: { ...cut, arcs: [] } });
  expect(await runDeconP3b(desk.jobId, later)).toEqual(done);
  expect(productOf("arcs")).toEqual(cut);
});

test.each([
  ["in each heading", (volume: number, chapter: number) => `第${volume}卷 风起 第${chapter}章 灯火${volume}${chapter}`],
  [
    "on a line of its own",
    (volume: number, chapter: number) => `${chapter === 1 ? `第${volume}卷 风起\n\n` : ""}第${chapter}章`,
  ],
])("volumes whose numbers begin anew are known %s", async (_, headingOf) => {
  // Pairs of volume and chapter, three chapters to a volume: position 10 gives volume 4, chapter
  // 2, the label expected for it below.
  const chapters = Array.from({ length: 12 }, (_, at) => [Math.floor(at / 3) + 1, (at % 3) + 1] as const);
  const body = "雨下了一夜。".repeat(2000);
  const novel = chapters.map(([volume, chapter]) => `${headingOf(volume, chapter)}\n\n${body}`).join("\n\n");
  desk = await openDeconstructionDesk({ novel });
  expect(await runDeconP3b(desk.jobId, desk.deps)).toMatchObject({
    stats: { chapters: 12, arcs: 4, arcSource: "volume" },
  });
  const arcs = productOf<DeconArcsPayload>("arcs")?.arcs;
  expect(arcs?.map(({ title, fromChapter }) => [title, fromChapter])).toEqual([
    ["第1卷 风起", 0],
    ["第2卷 风起", 3],
    ["第3卷 风起", 6],
    ["第4卷 风起", 9],
  ]);
  const { book } = await openPass(desk.jobId, desk.deps, { pass: "p3b", unreadable: "" });
  expect([book.shortLabel(0), book.shortLabel(10)]).toEqual(["第1卷 第 1 章", "第4卷 第 2 章"]);
  // Chapter 3 exists in volume 1 and chapter 2 in volume 4, so a report that cites them by volume
  // must come back unchanged.
  const report = "第1卷 第 3 章先抑，第4卷 第 2 章后扬。";
  expect(checkChapterReferences(report, book.material.chapters, book.headings).contentMd).toBe(report);
});

test("a job that is paused between the two is left as it is", async () => {
  desk = await openDeconstructionDesk();
  // The job is paused as soon as the first unit is announced. The arcs are still finished and
  // counted, but the statistics are not stored.
  const notify = () => void desk.jobs.transitionDeconJob(desk.jobId, "pause");
  expect(await runDeconP3b(desk.jobId, { ...desk.deps, notify })).toMatchObject({
    status: "paused",
    stats: { arcs: 1 },
  });
  expect(productOf("stats")).toBeUndefined();
  await desk.restart();
  // The second run completes the job and adds the product that was missing.
  expect(await runDeconP3b(desk.jobId, desk.newDeps())).toMatchObject({ status: "done" });
  expect(deconStatsPayloadSchema.safeParse(productOf("stats")).success).toBe(true);
});
