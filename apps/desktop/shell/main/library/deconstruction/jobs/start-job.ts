import {
  DECON_JOB_INFLIGHT_STATUSES,
  DECON_PASS_UNIT_ALL,
  type DeconBudget,
  type DeconJob,
  errorMessage,
} from "@tessary/shared-contracts";
import { inflightMessage } from "./create-job";
import { deconFingerprintMismatch, STALE_NOTE } from "./fingerprints";
import { extractMaterialId, type JobRefused, type JobServices, noSuchJob, refuseJob } from "./job-services";
import { applyDeconJobTransition } from "./job-states";
import { findFirstPassResults } from "./results-of-earlier-jobs";

/** `noop`: the job was running or done already. */
export type DeconJobStart =
  | { ok: true; job: DeconJob; noop: boolean }
  | JobRefused<"not-found" | "stale-fingerprints" | "invalid-state">;

const UNCHANGED = "正文与拆解时相同，不必重跑";

export type DeconRerunConfirmation =
  | { ok: true; job: DeconJob }
  | JobRefused<"not-found" | "invalid-state" | "material-not-found">;

/** The ways in which a job begins to run, or may run again. */
export function createJobStart({ records, pipelines, readFingerprints, now, log }: JobServices) {
  /** Two jobs over the same text would overwrite each other's facts, and both would pay for them. */
  const findRival = ({ jobId, materialRef }: DeconJob): DeconJob | undefined =>
    records
      .listDeconJobsByMaterial(extractMaterialId(materialRef))
      .find((other) => other.jobId !== jobId && DECON_JOB_INFLIGHT_STATUSES.includes(other.status));

  /** What other jobs have found in the text since this one was made. */
  const findNewResults = (job: DeconJob, updatedAt: string) => {
    const finished = new Map(
      ["p1a", "p1b", "p1c"].map((pass) => [pass, new Set(records.listDoneDeconUnits(job.jobId, pass))]),
    );
    return findFirstPassResults(records, job, updatedAt, (pass, unit) => finished.get(pass)?.has(unit) ?? false);
  };

  const startDeconJob = async (jobId: string, budget?: DeconBudget): Promise<DeconJobStart> => {
    const updatedAt = now();
    const found = records.getDeconJob(jobId);
    if (!found) return noSuchJob(jobId);
    if (found.status === "running") {
      if (pipelines.isDeconPipelineInflight(jobId)) return { ok: true, job: found, noop: true };
      records.updateDeconJobStatus(jobId, "paused", null, updatedAt);
    }
    const current = await readFingerprints(extractMaterialId(found.materialRef));
    const isStale = current !== null && deconFingerprintMismatch(found, current);
    const newResults = current && !isStale ? await findNewResults(found, updatedAt) : [];

    // Nothing waits from here on, so that what is decided is still true when it is stored.
    const job = records.getDeconJob(jobId);
    if (!job) return noSuchJob(jobId);
    if (!current) return refuseJob("not-found", "材料已不存在（或派生不可读）——无法校验双指纹", job);
    if (isStale && job.status !== "cancelled") {
      records.updateDeconJobStatus(jobId, "stale", STALE_NOTE, updatedAt);
      const stale: DeconJob = { ...job, status: "stale", error: STALE_NOTE, updatedAt };
      return refuseJob("stale-fingerprints", STALE_NOTE, stale);
    }
    if (job.status === "done") return { ok: true, job, noop: true };
    const action = applyDeconJobTransition(job.status, "retry").ok ? "retry" : "start";
    const next = applyDeconJobTransition(job.status, action);
    const rival = next.ok ? findRival(job) : undefined;
    if (rival) return refuseJob("invalid-state", inflightMessage(rival), job);
    if (budget) records.updateDeconJobBudget(jobId, budget, updatedAt);
    if (!next.ok) return refuseJob("invalid-state", `状态 ${job.status} 不允许 ${action}`, job);
    records.transaction(() => {
      records.upsertUnfinishedDeconPassStates(newResults);
      records.updateDeconJobStatus(jobId, next.status, null, updatedAt);
    });
    if (action === "retry") removeLeftFailures(jobId);
    return { ok: true, noop: false, job: { ...job, status: next.status, error: null, updatedAt } };
  };

  const removeLeftFailures = (jobId: string): void => {
    try {
      records.deleteDeconIllegalAllFailedPassStates(jobId);
    } catch (error) {
      const message = `decon: illegal (pass,${DECON_PASS_UNIT_ALL},failed) pass_state cleanup failed on retry (resume continues)`;
      log.warn({ err: errorMessage(error), jobId }, message);
    }
  };

  /** The author wants results of the changed text in place of those that were paid for. The job can be started then. */
  const confirmDeconRerun = async (jobId: string): Promise<DeconRerunConfirmation> => {
    const updatedAt = now();
    const found = confirmable(jobId);
    if (!found.ok) return found;
    const current = await readFingerprints(extractMaterialId(found.job.materialRef));
    if (!current) return refuseJob("material-not-found", "材料已不存在——确认重跑无基面，请删除本会话", found.job);
    if (!deconFingerprintMismatch(found.job, current)) return refuseJob("invalid-state", UNCHANGED, found.job);
    const firstResults = await findFirstPassResults(records, { ...found.job, ...current }, updatedAt);

    // It works on the old text, even if it only waits for the model.
    pipelines.cancelInflightDeconPipeline(jobId);
    // What was found in the old text would take long to remove at once.
    await records.emptyDeconJob(jobId);

    const latest = confirmable(jobId);
    if (!latest.ok) return latest;
    const job: DeconJob = { ...latest.job, ...current, status: "pending", error: null, updatedAt };
    // Results of the old text beside the fingerprints of the new one would count as done.
    records.transaction(() => {
      records.upsertDeconJob(job);
      records.resetDeconRerunState(jobId, updatedAt);
      records.upsertDeconPassStates(firstResults);
    });
    return { ok: true, job };
  };

  const confirmable = (jobId: string): { ok: true; job: DeconJob } | JobRefused<"not-found" | "invalid-state"> => {
    const job = records.getDeconJob(jobId);
    if (!job) return noSuchJob(jobId);
    if (!applyDeconJobTransition(job.status, "confirm-rerun").ok) {
      return refuseJob("invalid-state", `状态 ${job.status} 不允许确认重跑`, job);
    }
    const rival = findRival(job);
    return rival ? refuseJob("invalid-state", inflightMessage(rival), job) : { ok: true, job };
  };

  return { startDeconJob, confirmDeconRerun };
}
