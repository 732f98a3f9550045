/*
 * Stores facts and arcs for a novel of 3,000 chapters, then times the craft pass over them with a
 * fixed reply in place of the model. Both must be in the records before a pass is run, since the
 * two dimensions divide the book differently: one is studied by arc, the other by chapter. A
 * single desk and its deps serve all the runs, so what one run stores is there for the next. The
 * desk is closed last.
 */
import { join } from "node:path";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { runDeconP4Craft } from "../apps/desktop/shell/main/library/deconstruction/findings/findings-pass";
import { openPass } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/open-pass";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, record } from "./measure";

const CHAPTERS = 3000;
const ARCS = 83;

const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const desk = await openDeconstructionDesk({ novel, tier: "fine", dimensions: ["duizhao", "wenbi"], textThreads });
const { jobId, records, deps } = desk;
const { book } = await openPass(jobId, deps, { pass: "p4", unreadable: "" });

records.transaction(() => {
  for (const chapter of book.material.chapters) {
    const { index: chapterIndex, charStart, charEnd } = chapter;
    const span = { chapterIndex, charStart, charEnd, ...book.blocksOverlapping(chapter) };
    desk.storeFacts(chapterIndex, {
      synopsis: "他进了城，见到了师父。".repeat(10),
      // A few heroes, and a crowd that changes.
      entities: Array.from({ length: 40 }, (_, at) => {
        // Names 0 to 7 are the same in all chapters. The rest move on by seven a chapter: chapter
        // 0 has numbers 8 to 39 and chapter 1 has 15 to 46, so 25 of them stay.
        const name = at < 8 ? `主角${at}` : `路人${(chapterIndex * 7 + at) % 4400}`;
        return { name, type: "person" as const, span };
      }),
      events: Array.from({ length: 15 }, (_, at) => ({ what: `他做了第${at}件事，然后走了`, span })),
      foreshadowPlanted: [{ hint: "门后有人", span }],
    });
  }
});
/**
 * Rounding down on both sides leaves no gap and no overlap. Arc 0 is chapters 0 to 35 and arc 1 is
 * 36 to 71; the last ends at 2999, because firstOfArc(83) is 3000.
 */
const firstOfArc = (index: number) => Math.floor((index * CHAPTERS) / ARCS);
desk.storeArcs(Array.from({ length: ARCS }, (_, index) => [firstOfArc(index), firstOfArc(index + 1) - 1]));

const findings = Array.from({ length: 8 }, () => ({
  insight: "先压后扬",
  elaboration: "压得久，放得快。",
  evidence: Array.from({ length: 3 }, () => ({ paraRange: { start: 3, end: 4 }, quote: "没有这一句" })),
  craftHint: null,
}));
// One reply serves all units: eight findings with three quotes each, so 24 quotes to look up per
// unit.
desk.answer = () => JSON.stringify({ findings, synthesis: "平" });

const study = async (dimension: string, units: number) => {
  const { status, stats } = await runDeconP4Craft(jobId, deps, dimension);
  // A pass that stops early or takes on too few units would look fast, so both are checked before
  // a time is recorded.
  if (status !== "done" || stats.units !== units) throw new Error(`The pass ended as ${status}`);
};
const measureSteps = async (name: string, dimension: string, units: number) => {
  const start = performance.now();
  const longest = await longestStep(() => study(dimension, units));
  record({ name, took: performance.now() - start });
  record({ name: "… its longest step", took: longest, limitMs: 50 });
};
await measureSteps("findings of 83 arcs, without the model", "duizhao", ARCS);
await measureSteps("findings of 3,000 chapters, without the model", "wenbi", CHAPTERS);
// Must come after the run above, whose stored results it meets. The finished units still count, so
// 3,000 are expected again.
await measureSteps("the same when all are finished", "wenbi", CHAPTERS);

desk.close();
