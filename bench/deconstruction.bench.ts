/*
 * Times how a pass is opened on a novel of 3,000 chapters, how it gets past units that are done,
 * and how the details of a full job are read. The parts depend on their order. The pass is opened
 * first, its products are then stored through it, and only after that can it be resumed. The
 * states and entities written on the way are also what the job's details show at the end.
 */
import { join } from "node:path";
import type { DeconEntity } from "@tessary/shared-contracts";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { readJobDetail } from "../apps/desktop/shell/main/library/deconstruction/job-detail";
import { openPass, type PassForm } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/open-pass";
import { createChapterLabelReader } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/read-book-text";
import { openProductUnit } from "../apps/desktop/shell/main/library/deconstruction/pass-frame/run-unit";
import { openDeconstructionDesk } from "../tests/support/deconstruction-desk";
import { labelsOf } from "../tests/support/deconstruction-products";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const CHAPTERS = 3000;
const PASSES = ["p3a", "p4:huoke", "p4:qidaigan", "p4:qingxu", "p4:zaogeng", "p4:xinxicha", "p4:wenbi", "p4:shijian"];
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const novel = sampleNovel({ chapters: CHAPTERS, charactersPerChapter: 1700 });
const desk = await openDeconstructionDesk({ novel, textThreads });
const { jobId, records, services, deps } = desk;
const form: PassForm = { pass: "p3a", announcesUnits: true, unreadable: "", blank: "" };

/**
 * Takes new deps in each round, so a round cannot gain from what an earlier one left in them.
 */
const open = () => openPass(jobId, desk.newDeps(), form);
await measure("open a novel of 3,000 chapters for a pass", open, { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(open), limitMs: 50 });
// Opened once before the clock starts, so the next line times a repeated opening with the same
// deps.
await openPass(jobId, deps, form);
await measure("open it for the next pass", () => openPass(jobId, deps, form), { limitMs: 50 });

const span = { chapterIndex: 0, charStart: 0, charEnd: 9, paraStart: 0, paraEnd: 1 };
const items = Array.from({ length: 12 }, () => ({ type: "other" as const, span }));
const payload = labelsOf({ hooks: items, transitions: items });
/**
 * Kept for the rest of the file: the units are stored through this object and later passed over
 * with it.
 */
const pass = await openPass(jobId, deps, form);
// Eight passes over 3,000 chapters make 24,000 states. For p3a the unit is a bare number, the form
// openProductUnit is given below; the p4 passes have "ch:" before it.
records.transaction(() => {
  for (const id of PASSES) {
    for (let chapter = 0; chapter < CHAPTERS; chapter++) {
      const unit = id === "p3a" ? String(chapter) : `ch:${chapter}`;
      const state = { jobId, pass: id, unit, outputRef: "x", outputHash: `sha256:${"0".repeat(64)}` };
      records.upsertDeconPassState({ ...state, status: "done", updatedAt: "2031-01-01" });
    }
  }
});
// Each p3a unit must still open here, although its state says done, because no product has been
// stored for it yet. Nothing to open or a refused product stops the benchmark, since the next
// measure needs all 3,000.
for (let chapter = 0; chapter < CHAPTERS; chapter++) {
  const unit = await openProductUnit(pass, String(chapter));
  if (!unit?.storeProduct(payload)) throw new Error("The product was refused");
}
const resume = async () => {
  for (let chapter = 0; chapter < CHAPTERS; chapter++) {
    // Getting nothing back is the good case: the unit is finished and the model need not be asked.
    // A unit that opens means the stored product was not accepted as done.
    if (await openProductUnit(pass, String(chapter))) throw new Error("A finished unit would be asked again");
  }
};
await measure("pass over 3,000 finished units", resume, { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(resume), limitMs: 50 });

const job = desk.job();
const { materialRef, derivedHash } = job;
const entities = Array.from({ length: 4400 }, (_, at): DeconEntity => {
  // A few entities are everywhere and most are rare: number 0 is in 3,000 chapters, number 1 in
  // 1,500 and number 9 in 300. From number 3000 on the division gives 0, which is raised to 1 so
  // that no entity is without a mention.
  const chapters = Math.max(1, Math.floor(CHAPTERS / (at + 1)));
  const mentions = Array.from({ length: chapters }, (_, chapterIndex) => ({ chapterIndex, count: 2 }));
  return { materialRef, derivedHash, canonicalName: `人物${at}`, type: "person", aliases: [], mentions, audit: {} };
});
records.replaceDeconEntities(materialRef, derivedHash, entities);
/**
 * Made once and handed to all calls of detail, so whatever it keeps between calls is shared.
 */
const readChapterLabels = createChapterLabelReader(services);
const { jobs } = desk;
const detail = () => readJobDetail(job, { ...services, jobs, readChapterLabels });
// One call before the clock starts, so the first reading is not part of the measure.
await detail();
// Most of it is reading 24,000 rows, which the page gets all. The window goes on between them.
await measure("show a job with 24,000 finished units and 4,400 entities", detail, { limitMs: 250 });
record({ name: "… its longest step", took: await longestStep(detail), limitMs: 50 });

desk.close();
