/*
 * Times what a large, finished job costs the records: reading its chapter facts, creating another
 * job over the same novel, and forgetting the novel with its findings. The steps share one desk
 * and build on each other. Facts are stored before they are read, and the findings are added only
 * after the job timings. Forgetting comes last, because it removes what the others need.
 */
import { join } from "node:path";
import type { DeconFindings } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3000;
const FINDING_PASSES = ["huoke", "qidaigan", "qingxu", "zaogeng", "xinxicha", "wenbi", "shijian"].map(
  (id) => `p4:${id}`,
);

const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({ novel, textThreads });
const { jobId, materialId, jobs, records } = desk;
const { materialRef, derivedHash } = desk.job();
const span = { chapterIndex: 3, charStart: 10, charEnd: 16, paraStart: 2, paraEnd: 3 };
/**
 * One object is stored for all chapters, so they are equally heavy: 25 entities, 15 events and 8
 * relationships.
 */
const facts = {
  synopsis: "他进了城，见到了师父。".repeat(10),
  entities: Array.from({ length: 25 }, (_, at) => ({ name: `人物${at}`, type: "person" as const, span })),
  events: Array.from({ length: 15 }, (_, at) => ({ what: `他做了第${at}件事，然后走了`, span, kernel: true })),
  relationshipEdges: Array.from({ length: 8 }, (_, at) => ({ from: `人物${at}`, to: "人物9", kind: "师徒", span })),
};
records.transaction(() => {
  for (let chapterIndex = 0; chapterIndex < CHAPTERS; chapterIndex++) {
    desk.storeFacts(chapterIndex, facts);
  }
});
// The desk's own job is ended before createAndCancel makes new ones for the same material.
jobs.transitionDeconJob(jobId, "finish");

const readFacts = () => records.readDeconChapterFacts(materialRef, derivedHash);
await measure("read the facts of 3,000 chapters", readFacts, { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(readFacts), limitMs: 50 });

/**
 * Cancelling is part of the round: it leaves no open job behind, so the next round starts as this
 * one did. A refused job throws, otherwise the quick refusal would be timed as a creation.
 */
const createAndCancel = async () => {
  const created = await jobs.createDeconJob({ materialId, tier: "coarse" });
  if (!created.ok) throw new Error(created.message);
  jobs.transitionDeconJob(created.job.jobId, "cancel");
};
await measure("create a job that takes over 3,000 chapters", createAndCancel, { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(createAndCancel), limitMs: 50 });

const payload: DeconFindings = {
  findings: Array.from({ length: 4 }, () => ({
    insight: "先压后扬，压到读者着急",
    elaboration: "先写他一再受辱，再写他一举成名。".repeat(5),
    evidence: [{ paraRange: { start: 1, end: 2 }, quote: "他忽然笑了。" }],
    craftHint: null,
  })),
  synthesis: "节奏由慢到快。",
};
// Seven passes over 3,000 chapters make 21,000 products, each with four findings, and as many pass
// states. One transaction spares a commit for each row.
records.transaction(() => {
  for (const pass of FINDING_PASSES) {
    for (let chapter = 0; chapter < CHAPTERS; chapter++) {
      // The product and its state share job, pass and unit, so the two rows belong together.
      const unit = { jobId, pass, unit: `ch:${chapter}`, updatedAt: "2031-01-01" };
      records.upsertDeconProduct({ ...unit, payload });
      records.upsertDeconPassState({ ...unit, status: "done", outputRef: null, outputHash: derivedHash });
    }
  }
});
/**
 * The emptying is awaited before the products are deleted. This is run once and without rounds, as
 * a second run would find nothing left to forget.
 */
const forget = async () => {
  await records.emptyDeconMaterial(materialId);
  records.deleteDeconProductsByMaterial(materialId);
};
record({
  name: "longest step of forgetting a novel with 21,000 findings",
  took: await longestStep(forget),
  limitMs: 50,
});

desk.close();
