/*
 * Builds the function that clears what was derived from a material once that material is deleted.
 * It cancels running pipelines, forgets kept replies job by job, empties the material's records
 * and then deletes the products. If a cleanup step throws, the remaining ones are skipped and the
 * jobs are marked as failed instead.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { DeconJobs } from "./jobs/deconstruction-jobs";
import type { KeptReplies } from "./pass-frame/kept-replies";
import type { DeconRecords } from "./records/deconstruction-records";

/**
 * Stored with the failed jobs; it asks for the leftover sessions to be deleted one by one.
 */
const NOTE = "材料删除级联清理失败（残留拆书产物）——请逐个删除本拆解会话以完成清理";

export interface ForgetMaterialNeeds {
  records: DeconRecords;
  jobs: Pick<DeconJobs, "cancelInflightDeconPipelinesForMaterial">;
  keptReplies: KeptReplies;
  log: Logger;
}

/** Takes everything along that was found in a deleted material. The deletion has happened, so nothing here may fail. */
export function createForgetMaterial({ records, jobs, keptReplies, log }: ForgetMaterialNeeds) {
  const markJobs = (materialId: string): void => {
    // Called from a catch block, so an error here would reject the caller's promise; it is only
    // logged.
    try {
      const marked = records.failDeconJobsByMaterialForCleanup(materialId, NOTE, new Date().toISOString());
      const message = "materials:delete decon cleanup compensation flipped jobs to failed";
      if (marked > 0) log.warn({ materialId, marked }, message);
    } catch (error) {
      const message = "materials:delete decon cleanup compensation failed (orphans remain - see decon:list)";
      log.warn({ err: errorMessage(error), materialId }, message);
    }
  };

  return async (materialId: string): Promise<void> => {
    jobs.cancelInflightDeconPipelinesForMaterial(materialId);
    try {
      // Replies are forgotten by job id, so the jobs are listed before their records are touched.
      for (const { jobId } of records.listDeconJobsByMaterial(materialId)) keptReplies.forget(jobId);
      await records.emptyDeconMaterial(materialId);
      records.deleteDeconProductsByMaterial(materialId);
    } catch (error) {
      const message = "materials:delete decon products cleanup failed - compensating";
      log.warn({ err: errorMessage(error), materialId }, message);
      markJobs(materialId);
    }
  };
}
