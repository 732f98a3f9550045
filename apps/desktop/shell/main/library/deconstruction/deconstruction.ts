/*
 * Builds one set of records, running pipelines, jobs, model cores and kept replies, and gives the
 * same instances to the pass sequence and to the caller, so that both work on the same state.
 * Progress from the passes and from pausing a project goes out through a single function, which
 * the caller also gets as `notify`. The caller starts a pipeline through what the pass sequence
 * returns. Pausing works on the job records directly and reports each job that it really paused.
 */
import { type DeconProgressEvent, errorMessage, parseDeconMaterialRef } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ModelGateway } from "../../models/model-gateway/model-gateway";
import type { ModelSettings } from "../../models/model-settings/model-config";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { Craft } from "../craft/craft";
import type { Materials } from "../materials/materials";
import { createForgetMaterial } from "./forget-material";
import { createDeconJobs } from "./jobs/deconstruction-jobs";
import { createRunningPipelines } from "./jobs/running-pipelines";
import { createKeptReplies } from "./pass-frame/kept-replies";
import { createDeconModelCores } from "./pass-frame/model-core";
import { createChapterLabelReader } from "./pass-frame/read-book-text";
import { type PassRunners, passRunners } from "./pass-runners";
import { createPassSequence } from "./pass-sequence";
import { createDeconRecords } from "./records/deconstruction-records";

export interface DeconstructionNeeds {
  database: StoryDatabase;
  modelGateway: Pick<ModelGateway, "handleGenerateText">;
  modelSettings: Pick<ModelSettings, "readModelConfig">;
  materials: Pick<Materials, "materialIndexer">;
  craft: Craft;
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  channels: Pick<DesktopChannels, "push">;
  textThreads: Pick<TextThreads, "run" | "answers">;
  log: Logger;
  /**
   * Left out, the regular `passRunners` are used. A caller that gives its own replaces the whole
   * set, as the two are not merged.
   */
  runners?: PassRunners;
}

export type Deconstruction = ReturnType<typeof createDeconstruction>;

/** Takes reference novels apart: jobs that read a book pass by pass, and what they leave. */
export function createDeconstruction(needs: DeconstructionNeeds) {
  const { database, modelGateway, modelSettings, craft, channels, textThreads, log, runners = passRunners } = needs;
  const materials = needs.materials.materialIndexer;
  const records = createDeconRecords({ database });
  const pipelines = createRunningPipelines();
  const keptReplies = createKeptReplies();
  const modelCores = createDeconModelCores(modelGateway);
  const jobs = createDeconJobs({ records, pipelines, materials, textThreads, log });

  // Best effort: an error while pushing is logged and goes no further, so a window that cannot be
  // told about progress does not end the work that reports it.
  const sendDeconProgress = (event: DeconProgressEvent): void => {
    try {
      channels.push("decon:progress", event);
    } catch (error) {
      const message = "decon:progress broadcast failed - continuing (best-effort)";
      log.warn({ err: errorMessage(error), event }, message);
    }
  };
  // Spread twice, into the pass sequence and into the result. Building a second set for either
  // would split the state of running pipelines and kept replies.
  const services = { records, pipelines, jobs, materials, craft, textThreads, modelCores, keptReplies, log };
  const { launchPipeline } = createPassSequence({ ...services, runners, notify: sendDeconProgress });

  /** For a project whose folder is gone. Its novels can be fetched back from the trash, and their jobs go on then. */
  const pauseJobsOfProject = (projectId: string): void => {
    // Looks through the jobs of all projects. A reference that cannot be parsed gives undefined,
    // which equals no project id, so that job is passed over.
    for (const { jobId, materialRef } of records.listDeconJobs()) {
      if (parseDeconMaterialRef(materialRef)?.projectId !== projectId) continue;
      // A job that refuses the transition is left as it is and nothing is sent for it. The others
      // are paused all the same.
      if (jobs.transitionDeconJob(jobId, "pause").ok) sendDeconProgress({ jobId, status: "paused", pass: null });
    }
  };

  return {
    ...services,
    pauseJobsOfProject,
    modelSettings,
    projectRepository: needs.projectRepository,
    allowedPaths: needs.allowedPaths,
    launchPipeline,
    notify: sendDeconProgress,
    readChapterLabels: createChapterLabelReader({ materials, textThreads }),
    forgetMaterial: createForgetMaterial({ records, jobs, keptReplies, log }),
  };
}
