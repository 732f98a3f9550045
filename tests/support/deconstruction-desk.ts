import type {
  DeconChapterLabels,
  DeconCreateInput,
  DeconFacts,
  DeconProgressEvent,
  DeconTier,
} from "@tessary/shared-contracts";
import type { TextThreads } from "../../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createDeconJobs } from "../../apps/desktop/shell/main/library/deconstruction/jobs/deconstruction-jobs";
import { createRunningPipelines } from "../../apps/desktop/shell/main/library/deconstruction/jobs/running-pipelines";
import { createKeptReplies } from "../../apps/desktop/shell/main/library/deconstruction/pass-frame/kept-replies";
import type {
  DeconGenerationInput,
  GenerateDecon,
} from "../../apps/desktop/shell/main/library/deconstruction/pass-frame/model-core";
import {
  createPassDeps,
  type PassServices,
} from "../../apps/desktop/shell/main/library/deconstruction/pass-frame/pass-deps";
import { createDeconRecords } from "../../apps/desktop/shell/main/library/deconstruction/records/deconstruction-records";
import { type ArcRange, arcsOf, factsOf, labelsOf } from "./deconstruction-products";
import { openMaterialLibrary } from "./material-library";
import { sampleNovel } from "./sample-project";
import { textThreadsInPlace } from "./text-threads-in-place";

export interface DeskOptions {
  /** The novel's text. By default one of three chapters, with blank lines between its paragraphs. */
  novel?: string;
  tier?: DeconTier;
  dimensions?: string[];
  budget?: DeconCreateInput["budget"];
  /** For measurements, which need threads of their own. */
  textThreads?: TextThreads;
}

/** What the model says to a question. */
export type ScriptedReply = string | Error | Awaited<ReturnType<GenerateDecon>>;

export type DeconstructionDesk = Awaited<ReturnType<typeof openDeconstructionDesk>>;

/** A pass at work: a novel in a real library, a running job in a real database, and a model that answers by script. */
export async function openDeconstructionDesk({
  novel = sampleNovel({ chapters: 3, charactersPerChapter: 600 }),
  tier = "coarse",
  dimensions = [],
  budget = { totalTokens: null },
  textThreads = textThreadsInPlace(),
}: DeskOptions = {}) {
  const library = openMaterialLibrary(textThreads);
  const { database, materials, log } = library;
  library.write(library.globalRoot, "小说.md", novel);
  const materialId = await library.register({ scope: "global" }, "小说.md");

  const records = createDeconRecords({ database });
  const pipelines = createRunningPipelines();
  const { materialIndexer } = materials;
  const jobs = createDeconJobs({ records, pipelines, materials: materialIndexer, textThreads, log });
  const created = await jobs.createDeconJob({
    materialId,
    tier,
    dimensions,
    budget: { perPass: {}, ...budget },
    reviewCheckpoints: false,
  });
  if (!created.ok) throw new Error(created.message);
  const { jobId } = created.job;
  const started = await jobs.startDeconJob(jobId);
  if (!started.ok) throw new Error(started.message);

  const questions: DeconGenerationInput[] = [];
  const events: DeconProgressEvent[] = [];
  const desk = {
    /** Set it before the pass runs. It sees the question and how many came before. */
    answer: (_question: DeconGenerationInput, _count: number): ScriptedReply | Promise<ScriptedReply> =>
      new Error("no reply is scripted"),
    isCancelled: false,
  };
  const generateText: GenerateDecon = async (question) => {
    questions.push(question);
    const reply = await desk.answer(question, questions.length - 1);
    if (reply instanceof Error) throw reply;
    return typeof reply === "string" ? { text: reply, finishReason: "stop" } : reply;
  };
  const services: PassServices = {
    records,
    jobs,
    materials: materialIndexer,
    craft: library,
    textThreads,
    modelCores: { getDeconLlmCore: () => ({ generateText }) },
    keptReplies: createKeptReplies(),
    waitMs: async () => undefined,
    log,
  };
  const newDeps = () =>
    createPassDeps(services, { notify: (event) => void events.push(event), isCancelled: () => desk.isCancelled });

  const job = () => {
    const found = records.getDeconJob(jobId);
    if (!found) throw new Error("The job is gone");
    return found;
  };
  const storeProduct = (pass: string, unit: string, payload: unknown) => {
    const isStored = records.upsertDeconProduct({ jobId, pass, unit, payload, updatedAt: "2031-01-01" });
    if (!isStored) throw new Error(`The product of ${pass} was refused`);
  };

  return Object.assign(desk, {
    library,
    materialId,
    records,
    jobs,
    pipelines,
    jobId,
    services,
    /** For `runPass(jobId, deps)`. */
    deps: newDeps(),
    /** Those of a new pipeline, which has read nothing yet. */
    newDeps,
    /** What the model was asked, and what the pages heard. */
    questions,
    events,
    logged: library.logged,
    /** The job as it stands now. */
    job,
    /** What earlier passes would have stored: a chapter's facts and labels, and the arcs of the book. */
    storeFacts(chapterIndex: number, found: Partial<DeconFacts> = {}) {
      const { materialRef, derivedHash } = job();
      records.upsertDeconChapterFacts({ materialRef, derivedHash, chapterIndex, facts: factsOf(found) });
    },
    storeLabels: (chapterIndex: number, found: Partial<DeconChapterLabels> = {}) =>
      storeProduct("p3a", String(chapterIndex), labelsOf(found)),
    storeArcs(ranges: readonly ArcRange[]) {
      const counted = { candidatesTotal: 0, candidatesUsed: 0, arcsMerged: 0, arcsSplit: 0 };
      storeProduct("p3b", "arcs", {
        arcs: arcsOf(ranges),
        audit: { source: "boundary", volumeBoundaries: [], ...counted },
      });
    },
    /** After a pause, a failure or a cap. */
    restart: () => jobs.startDeconJob(jobId),
    close: library.close,
  });
}
