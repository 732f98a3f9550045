import {
  DECON_JOB_INFLIGHT_STATUSES,
  type DeconBudget,
  type DeconCost,
  type DeconJob,
  type DeconJobStatus,
  deconJobSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { createRecordTable } from "./record-table";

const jobs = createRecordTable(deconJobSchema, {
  name: "tessary_decon_job",
  key: ["jobId"],
  columns: {
    jobId: "job_id",
    materialRef: "material_ref",
    tier: "tier",
    dimensions: "dimensions_json",
    status: "status",
    budget: "budget_json",
    cost: "cost_json",
    materialContentHash: "material_content_hash",
    derivedHash: "derived_hash",
    error: "error",
    createdAt: "created_at",
    updatedAt: "updated_at",
  },
  writtenOnce: "createdAt",
});

/** A reference ends in the id of its material, whichever lane it names. */
export const OF_MATERIAL = "substr(material_ref, -16) = ?";

/** The jobs. Whether a change of status is allowed has been decided before it gets here. */
export function createJobRows({ getDb }: Pick<StoryDatabase, "getDb">) {
  /** By job id: failures that a full disk did not take. Without them the job would seem to run on. */
  const unwritten = new Map<string, Pick<DeconJob, "status" | "error" | "updatedAt">>();
  const withFailure = (job: DeconJob): DeconJob => ({ ...job, ...unwritten.get(job.jobId) });

  /** The oldest first. */
  const listDeconJobsByMaterial = (materialId: string): DeconJob[] =>
    jobs.list(getDb(), `WHERE ${OF_MATERIAL} ORDER BY created_at, job_id`, materialId).map(withFailure);

  return {
    listDeconJobsByMaterial,

    /** The time of its creation stays. */
    upsertDeconJob(job: DeconJob): void {
      jobs.upsert(getDb(), job);
      unwritten.delete(job.jobId);
    },
    getDeconJob(jobId: string): DeconJob | null {
      const job = jobs.get(getDb(), jobId);
      return job && withFailure(job);
    },
    /** The newest first. */
    listDeconJobs: (): DeconJob[] => jobs.list(getDb(), "ORDER BY created_at DESC, job_id DESC").map(withFailure),

    findInflightDeconJobByMaterial: (materialId: string): DeconJob | null =>
      listDeconJobsByMaterial(materialId).find(({ status }) => DECON_JOB_INFLIGHT_STATUSES.includes(status)) ?? null,

    updateDeconJobStatus(jobId: string, status: DeconJobStatus, error: string | null, updatedAt: string): void {
      if (status === "failed") unwritten.set(jobId, { status, error, updatedAt });
      getDb()
        .prepare("UPDATE tessary_decon_job SET status = ?, error = ?, updated_at = ? WHERE job_id = ?")
        .run(status, error, updatedAt, jobId);
      unwritten.delete(jobId);
    },

    /** Does nothing to a job that runs. */
    updateDeconJobBudget(jobId: string, budget: DeconBudget, updatedAt: string): void {
      getDb()
        .prepare(
          "UPDATE tessary_decon_job SET budget_json = ?, updated_at = ? WHERE job_id = ? AND status <> 'running'",
        )
        .run(JSON.stringify(budget), updatedAt, jobId);
    },

    /** Touches nothing else, so that a pause or a cancel given meanwhile stays. False when the job is gone. */
    updateDeconJobCost(jobId: string, cost: DeconCost, updatedAt: string): boolean {
      const { changes } = getDb()
        .prepare("UPDATE tessary_decon_job SET cost_json = ?, updated_at = ? WHERE job_id = ?")
        .run(JSON.stringify(cost), updatedAt, jobId);
      return changes > 0;
    },

    /** For the start of the application, when no job can be running. Answers how many seemed to be. */
    pauseRunningDeconJobs: (): number =>
      getDb()
        .prepare(
          `UPDATE tessary_decon_job SET status = 'paused', error = NULL, updated_at = datetime('now')
           WHERE status = 'running'`,
        )
        .run().changes,
  };
}
