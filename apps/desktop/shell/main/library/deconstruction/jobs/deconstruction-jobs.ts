import { type DeconBudget, type DeconJob, errorMessage } from "@tessary/shared-contracts";
import { createWorkQueues } from "../../../ground/work-queues";
import { createJobCreation, type DeconJobInput } from "./create-job";
import {
  createFingerprints,
  deconFingerprintMismatch,
  type FingerprintsNeeds,
  type ReadDeconFingerprints,
} from "./fingerprints";
import { extractMaterialId, type JobRefused, type JobServices, noSuchJob, refuseJob } from "./job-services";
import { applyDeconJobTransition, type DeconJobAction } from "./job-states";
import { createJobStart, type DeconJobStart } from "./start-job";

export interface DeconJobsNeeds extends Pick<JobServices, "records" | "pipelines" | "log">, FingerprintsNeeds {
  now?(): Date;
  readCurrentFingerprints?: ReadDeconFingerprints;
}

export type DeconJobChange = { ok: true; job: DeconJob } | JobRefused<"not-found" | "invalid-transition">;

/** Whether the text is still the one that the job has read. What was found in it is shown in either case. */
export type DeconFreshness = { fresh: true } | { fresh: false; freshReason: "cancelled" | "stale" };

export type DeconJobs = ReturnType<typeof createDeconJobs>;

/** How jobs come into being, and how their status may change. No pass is run here. */
export function createDeconJobs(needs: DeconJobsNeeds) {
  const { records, pipelines, now = () => new Date(), log } = needs;
  const { readDeconCurrentFingerprints } = createFingerprints(needs);
  const readFingerprints = needs.readCurrentFingerprints ?? readDeconCurrentFingerprints;
  const services: JobServices = { ...needs, readFingerprints, now: () => now().toISOString() };
  const createJob = createJobCreation(services);
  const { startDeconJob, confirmDeconRerun } = createJobStart(services);
  /** By material, so that two requests never make two jobs that read the same text. */
  const inOrder = createWorkQueues();
  const inOrderOfJob = <Result>(jobId: string, step: () => Promise<Result>): Promise<Result> =>
    inOrder(extractMaterialId(records.getDeconJob(jobId)?.materialRef ?? ""), step);
  /** By job. */
  const starts = new Map<string, Promise<DeconJobStart>>();

  /** Of two starts at once only the first is told to begin with the work. */
  const startOnce = async (jobId: string, budget?: DeconBudget): Promise<DeconJobStart> => {
    const underWay = starts.get(jobId);
    if (underWay) {
      const started = await underWay;
      return started.ok ? { ...started, noop: true } : started;
    }
    const start = inOrderOfJob(jobId, () => startDeconJob(jobId, budget));
    starts.set(jobId, start);
    try {
      return await start;
    } finally {
      starts.delete(jobId);
    }
  };

  return {
    createDeconJob: (input: DeconJobInput) => inOrder(input.materialId, () => createJob(input)),
    startDeconJob: startOnce,
    confirmDeconRerun: (jobId: string) => inOrderOfJob(jobId, () => confirmDeconRerun(jobId)),
    readDeconCurrentFingerprints: readFingerprints,

    /** The note explains a job that failed or reached its cap. Other jobs need none. */
    transitionDeconJob(jobId: string, action: DeconJobAction, note?: string): DeconJobChange {
      const updatedAt = services.now();
      const job = records.getDeconJob(jobId);
      if (!job) return noSuchJob(jobId);
      const next = applyDeconJobTransition(job.status, action);
      if (!next.ok) return refuseJob("invalid-transition", `状态 ${job.status} 不允许 ${action}`, job);
      const { status } = next;
      const error = status === "capped" || status === "failed" ? (note ?? null) : null;
      records.updateDeconJobStatus(jobId, status, error, updatedAt);
      return { ok: true, job: { ...job, status, error, updatedAt } };
    },

    /** Only looks. A text that is out of reach is not known to have changed. */
    async checkDeconJobFreshness(job: DeconJob): Promise<DeconFreshness> {
      if (job.status === "cancelled") return { fresh: false, freshReason: "cancelled" };
      const current = await readFingerprints(extractMaterialId(job.materialRef));
      const isChanged = current !== null && deconFingerprintMismatch(job, current);
      return isChanged ? { fresh: false, freshReason: "stale" } : { fresh: true };
    },

    /** For the start of the application: jobs that seem to run have no pipeline. Answers how many there were. */
    reconcileStaleDeconJobsOnStartup: records.pauseRunningDeconJobs,

    /** For the deletion of a material, which no failure here may stop. */
    cancelInflightDeconPipelinesForMaterial(materialId: string): void {
      try {
        // A paused job may still wait for its last call.
        for (const { jobId } of records.listDeconJobsByMaterial(materialId))
          pipelines.cancelInflightDeconPipeline(jobId);
      } catch (error) {
        const message =
          "materials:delete decon inflight cancel failed - continuing (cost writeback sentinel is the backstop)";
        log.warn({ err: errorMessage(error), materialId }, message);
      }
    },
  };
}
