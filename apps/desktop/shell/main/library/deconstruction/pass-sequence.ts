/*
 * Drives a deconstruction job through its ordered passes and review gates, and turns whatever
 * happens into one final status. A launch first waits for a cancelled pipeline of the same job to
 * end, then a run registers itself, works through the steps and releases its place. Each run has
 * its own cancel flag, which silences its events and is looked at around every step. A run starts
 * from the first step each time, so resuming relies on the passes to skip what is stored.
 */
import {
  type DeconJob,
  type DeconProgressEvent,
  type DeconReviewCheckpoint,
  type DeconTier,
  errorMessage,
} from "@tessary/shared-contracts";
import { craftDimensionsOf } from "./jobs/dimension-choice";
import type { RunningPipelines } from "./jobs/running-pipelines";
import { createPassDeps, type PassDeps, type PassServices } from "./pass-frame/pass-deps";
import { DeconJobGoneError, type PassEnd, type PassResult, PipelineCancelledError } from "./pass-frame/pass-result";
import type { PassRunners } from "./pass-runners";
import { deconReviewGatePauses } from "./review-gates";

/**
 * The runner for craft dimensions needs one as an extra argument, so its bare key is excluded here
 * and its steps carry the dimension along.
 */
type PassStep = { pass: Exclude<keyof PassRunners, "p4"> } | { pass: string; dimension: string };
export type DeconStep = PassStep | { gate: DeconReviewCheckpoint };

/** What a job has to do, in this order. */
export function buildDeconPhaseSteps(dimensions: readonly string[], tier: DeconTier | undefined): DeconStep[] {
  // The tiers build on each other: "fine" adds the chapter review, "deep" adds that and the scene
  // annotation, and any other tier gets the book reading alone.
  const craft = craftDimensionsOf(dimensions);
  const when = (condition: boolean, step: DeconStep): DeconStep[] => (condition ? [step] : []);
  return [
    { pass: "p1a" },
    { pass: "p1b" },
    { pass: "p1c" },
    { gate: "dictionary" },
    { pass: "p2" },
    { gate: "canon" },
    { pass: "p3a" },
    { pass: "p3b" },
    ...craft.map((dimension) => ({ pass: `p4:${dimension}`, dimension })),
    ...when(dimensions.includes("style"), { pass: "p4:style" }),
    { gate: "craft" },
    { pass: "p5:book_reading" },
    ...when(tier === "fine" || tier === "deep", { pass: "p5:chapter_review" }),
    ...when(tier === "deep", { pass: "p5:scene_annotation" }),
    ...when(craft.length > 0, { pass: "p6" }),
  ];
}

export type SequenceResult = PassEnd | { status: "done"; message?: never };

export interface PassSequenceNeeds extends PassServices {
  pipelines: RunningPipelines;
  runners: PassRunners;
  /** To the pages. Never fails. */
  notify(event: DeconProgressEvent): void;
}

/** Runs jobs from their first step on; passes skip what they have finished before. */
export function createPassSequence(needs: PassSequenceNeeds) {
  const { records, jobs, pipelines, runners, log, now = () => new Date() } = needs;
  // Jobs for which a launch is waiting for the old pipeline to end. Further launches of such a job
  // return at once, so no more than one successor queues up.
  const waiting = new Set<string>();

  const runStep = async (jobId: string, step: PassStep, deps: PassDeps): Promise<PassResult> => {
    const missing = new Error(`此步骤尚无执行器（${step.pass}）`);
    if ("dimension" in step) {
      if (!runners.p4) throw missing;
      return runners.p4(jobId, deps, step.dimension);
    }
    const run = runners[step.pass];
    if (!run) throw missing;
    return run(jobId, deps);
  };

  /** What went wrong in a pass that has no answer to it. */
  const endOnError = (jobId: string, pass: string, error: unknown, emit: PassDeps["notify"]): PassEnd => {
    // The event goes out even when the status cannot be written. In that case the exception of the
    // write still leaves this function, and the return below is not reached.
    const message = `拆解 ${pass} 相位异常：${errorMessage(error)}`;
    log.warn({ err: error, jobId, message }, "decon pipeline: runner threw");
    try {
      jobs.transitionDeconJob(jobId, "fail", message);
    } finally {
      // Also when the disk is full.
      emit({ jobId, status: "failed", pass: null, error: message });
    }
    return { status: "failed", message };
  };

  const runSteps = async (jobId: string, deps: PassDeps): Promise<SequenceResult> => {
    // Dimensions and tier are read once, so the list of steps stays fixed for the whole run.
    const job: DeconJob | null = records.getDeconJob(jobId);
    const emit = deps.notify;
    for (const step of buildDeconPhaseSteps(job?.dimensions ?? [], job?.tier)) {
      if (deps.isCancelled()) return CANCELLED;
      if ("gate" in step) {
        // A pause ends this run altogether; the next start comes by this gate again.
        if (await deconReviewGatePauses(jobId, step.gate, deps, emit)) return { status: "paused" };
        continue;
      }
      const { pass } = step;
      emit({ jobId, status: "running", pass, unit: null });
      try {
        const { stats: _, ...result } = await runStep(jobId, step, deps);
        // Cancellation outranks the result of the pass, even a "done" one, because the job may
        // belong to a successor by now.
        if (deps.isCancelled()) return CANCELLED;
        if (result.status === "done") continue;
        const isExplained = result.status === "capped" || result.status === "failed" || result.status === "stale";
        emit({ jobId, status: result.status, pass: null, ...(isExplained && { error: result.message }) });
        return result;
      } catch (error) {
        // This comes before the look at the cancel flag and writes no status: there is no job left
        // to mark.
        if (error instanceof DeconJobGoneError) {
          log.warn({ jobId }, "decon pipeline: job deleted mid-run - exiting silently");
          return { status: "cancelled", message: error.message };
        }
        // Once the run is cancelled, an exception counts as a consequence of that. Marking the job
        // as failed here would spoil it for the pipeline that follows.
        if (deps.isCancelled()) return CANCELLED;
        return endOnError(jobId, pass, error, emit);
      }
    }
    return finish(jobId, deps);
  };

  const finish = (jobId: string, { isCancelled, notify: emit }: PassDeps): SequenceResult => {
    if (isCancelled()) return CANCELLED;
    // The transition can be refused, for instance when the status has changed meanwhile. The run
    // then reports a failure but leaves the stored status alone.
    if (jobs.transitionDeconJob(jobId, "finish").ok) {
      emit({ jobId, status: "done", pass: null });
      return { status: "done" };
    }
    const status = records.getDeconJob(jobId)?.status ?? "unknown";
    const message = `拆解 pass 已全部完成但 job 终态转移被拒（状态 ${status}）`;
    log.warn({ jobId }, `decon pipeline: ${message}`);
    emit({ jobId, status: "failed", pass: null, error: message });
    return { status: "failed", message };
  };

  const runDeconPassSequence = async (jobId: string): Promise<SequenceResult> => {
    let isCancelled = false;
    const cancel = () => {
      isCancelled = true;
    };
    const release = pipelines.registerInflightDeconPipeline(jobId, { cancel });
    // The refused run touches neither the job nor the pages, since both still belong to the
    // pipeline in flight.
    if (!release) {
      const message = `拆解会话 ${jobId} 已有在途管线——双管线并发被拒（等待当前管线终态后再 start）`;
      log.warn({ jobId }, `decon pipeline: ${message}`);
      return { status: "failed", message };
    }
    try {
      const startedAt = now().getTime();
      const notify = (event: DeconProgressEvent) => {
        // All events of the run pass through here, so a cancelled one falls silent at once. A
        // clock that is set back gives 0 and not a negative time.
        if (!isCancelled) needs.notify({ ...event, elapsedMs: Math.max(0, now().getTime() - startedAt) });
      };
      // Without the await, the release below would run while the steps are still under way, and a
      // second pipeline could register.
      return await runSteps(jobId, createPassDeps(needs, { notify, isCancelled: () => isCancelled }));
    } finally {
      release();
    }
  };

  return {
    runDeconPassSequence,

    /**
     * Runs a started job in the background. A pipeline that the job still has goes on with it, unless it was cancelled: then
     * the new one begins when the old one has ended. `warning` is logged for what escapes the passes.
     */
    async launchPipeline(jobId: string, warning: string): Promise<void> {
      if (waiting.has(jobId)) return;
      try {
        // A loop, because another pipeline may have registered by the time this launch wakes up.
        // Between the last look and the registration nothing is awaited, so no other launch can
        // slip in.
        while (pipelines.isDeconPipelineInflight(jobId)) {
          waiting.add(jobId);
          await pipelines.whenDeconPipelineEnds(jobId);
          waiting.delete(jobId);
          // The old pipeline may have finished, failed or paused the job, or the job may be
          // deleted; only one that is still marked as running needs a successor.
          if (records.getDeconJob(jobId)?.status !== "running") return;
        }
        await runDeconPassSequence(jobId);
      } catch (error) {
        waiting.delete(jobId);
        log.warn({ err: errorMessage(error), jobId }, warning);
      }
    },
  };
}

const CANCELLED: PassEnd = { status: "cancelled", message: new PipelineCancelledError().message };
