import { type DeconArcsPayload, type DeconStatsPayload, deconStatsPayloadSchema } from "@tessary/shared-contracts";
import { afterEach, expect, test } from "vitest";
import {
  type DeconstructionDesk,
  openDeconstructionDesk,
} from "../../../../../../../tests/support/deconstruction-desk";
import { runDeconP3b } from "./arc-pass";

let desk: DeconstructionDesk;
afterEach(() => desk.close());

const productOf = <Payload>(unit: string) =>
  desk.records.getDeconProduct(desk.jobId, "p3b", unit)?.payload as Payload | undefined;

test("a novel is cut at its volumes and counted, once", async () => {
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
  const later = { ...desk.newDeps(), now: () => new Date("2040-01-01") };
  expect(await runDeconP3b(desk.jobId, later)).toEqual(done);
  expect(writtenAt()).toEqual(before);
  expect(desk.events.map(({ unit }) => unit)).toEqual(["arcs", "stats", "arcs", "stats"]);
  expect(desk.questions).toEqual([]);

  const row = { jobId: desk.jobId, pass: "p3b", unit: "arcs", updatedAt: "2031-01-01" };
  desk.records.upsertDeconProduct({ ...row, payload: { ...cut, arcs: [] } });
  expect(await runDeconP3b(desk.jobId, later)).toEqual(done);
  expect(productOf("arcs")).toEqual(cut);
});

test("a job that is paused between the two is left as it is", async () => {
  desk = await openDeconstructionDesk();
  const notify = () => void desk.jobs.transitionDeconJob(desk.jobId, "pause");
  expect(await runDeconP3b(desk.jobId, { ...desk.deps, notify })).toMatchObject({
    status: "paused",
    stats: { arcs: 1 },
  });
  expect(productOf("stats")).toBeUndefined();
  await desk.restart();
  expect(await runDeconP3b(desk.jobId, desk.newDeps())).toMatchObject({ status: "done" });
  expect(deconStatsPayloadSchema.safeParse(productOf("stats")).success).toBe(true);
});
