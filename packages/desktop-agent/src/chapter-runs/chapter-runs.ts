/*
 * Bundles the chapter-run operations into one object for the runtime, all working on the same
 * `runState`. Most members pass straight through to their modules; clearing a run is put together
 * here, because it touches the guard, the run kept for the project and the record in memory.
 */
import { findKeptRun, forgetKeptRun } from "../chapter-candidates/kept-runs";
import type { ChapterRuns, RuntimeParts } from "../runtime/runtime-parts";
import { createBackfill } from "./backfill";
import { findActiveChain, isChainRunningFor, releaseActiveChainGuardForSession } from "./chain-guard";
import { requireChapterChain } from "./chain-parts";
import { createChainRunner } from "./chain-runner";
import { createReExtraction } from "./re-extraction";
import { takeUpLastRun } from "./run-keeper";
import { correctWaitingText, keptFormOf } from "./waiting-text";

export function createChapterRuns(parts: RuntimeParts): ChapterRuns {
  const { runState } = parts;
  return {
    runChapterChain: createChainRunner(parts),
    getChainSnapshot: (sessionId) => runState.getChainSnapshot(sessionId),
    getActiveChapterRun: findActiveChain,
    takeUpLastRun: (projectPath, hasSession) => takeUpLastRun(parts, projectPath, hasSession),
    // The chain is looked up at each call, so the object can be built for a runtime without one.
    correctWaitingText: (projectPath, draft) =>
      correctWaitingText(runState, requireChapterChain(parts), { projectPath, ...draft }),
    clearChainSnapshot(sessionId) {
      // A run at work would store its record again and pause in a project that others had been let into.
      if (isChainRunningFor(sessionId)) return false;
      releaseActiveChainGuardForSession(sessionId);
      // Read before the record is cleared at the end: project path and episode id, needed to find
      // the kept run, come from it.
      const run = runState.getChainSnapshot(sessionId);
      const form = run && keptFormOf(run);
      // Another conversation may have gone on with it.
      if (form && findKeptRun(run.projectPath, form.episodeId)?.sessionId === sessionId) {
        forgetKeptRun(run.projectPath, form.episodeId);
      }
      // Tells whether there was a record: a second call in a row returns false.
      return runState.clearChainSnapshot(sessionId);
    },
    runBackfill: createBackfill(parts),
    reExtractChapter: createReExtraction(parts),
    releaseActiveChainGuardForSession,
  };
}
