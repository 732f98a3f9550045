import type { DeconCreateInput, DeconProgressEvent, DeconTier } from "@tessary/shared-contracts";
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
    job() {
      const job = records.getDeconJob(jobId);
      if (!job) throw new Error("The job is gone");
      return job;
    },
    /** After a pause, a failure or a cap. */
    restart: () => jobs.startDeconJob(jobId),
    close: library.close,
  });
}
