import { setTimeout as wait } from "node:timers/promises";
import type { DeconProgressEvent } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { Craft } from "../../craft/craft";
import type { DeconJobs } from "../jobs/deconstruction-jobs";
import type { DeconRecords } from "../records/deconstruction-records";
import type { ChapterFactsReader } from "../records/text-facts";
import type { KeptReplies } from "./kept-replies";
import type { DeconModelCores, GenerateDecon } from "./model-core";
import type { PassResult } from "./pass-result";
import { type BookFileNeeds, createBookReader, type ReadBookText } from "./read-book-text";
import type { ChapterWait } from "./wait-for-chapters";

/** What all pipelines share. */
export interface PassServices {
  records: DeconRecords;
  jobs: Pick<DeconJobs, "transitionDeconJob">;
  materials: BookFileNeeds["materials"] & Pick<ChapterWait, "getRegisteredSource">;
  craft: Craft;
  textThreads: BookFileNeeds["textThreads"];
  modelCores: Pick<DeconModelCores, "getDeconLlmCore">;
  keptReplies: KeptReplies;
  log: Logger;
  now?(): Date;
  waitMs?(ms: number): Promise<unknown>;
}

/** What a pipeline has of its own. */
export interface PipelineState {
  notify(event: DeconProgressEvent): void;
  /** From then on it may neither store nor say anything. */
  isCancelled(): boolean;
}

/** What a pass gets from the pipeline that runs it. */
export interface PassDeps extends Omit<PassServices, "modelCores">, PipelineState {
  now(): Date;
  waitMs(ms: number): Promise<unknown>;
  /** Undefined until a model core is installed. */
  generateText: GenerateDecon | undefined;
  /** Reads and splits a text once for all passes of the pipeline. */
  readBookText: ReadBookText;
  /** The facts of all chapters, read once for all passes. */
  readChapterFacts: ChapterFactsReader;
}

export type PassRunner = (jobId: string, deps: PassDeps) => Promise<PassResult>;

export function createPassDeps(services: PassServices, pipeline: PipelineState): PassDeps {
  const { modelCores, records, now = () => new Date(), waitMs = wait } = services;
  return {
    ...services,
    ...pipeline,
    now,
    waitMs,
    generateText: modelCores.getDeconLlmCore()?.generateText,
    readBookText: createBookReader(services),
    readChapterFacts: records.createDeconFactsReader(),
  };
}
