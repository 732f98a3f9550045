import { type ChapterBrief, chapterBriefSchema, isFilledText, recordOf } from "@tessary/shared-contracts";
import { findKeptRun } from "../chapter-candidates/kept-runs";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { BRIEF_REVIEWER_CONTRACT } from "../chapter-chain/brief-review";
import { computeBriefHash, stableStringify } from "../chapter-chain/chapter-archive";
import { deriveCheckpointPolicy } from "../chapter-chain/checkpoint-policy";
import { isUnreviewed, READER_AUDIT_CONTRACT } from "../chapter-chain/reader-audit";
import { chapterScenesForPrompt, episodePlanForPrompt } from "../chapter-chain/story-artifacts";
import { findActiveChain } from "../chapter-runs/chain-guard";
import { CHAIN_RUN_ACTIVE_ERROR_PREFIX } from "../chapter-runs/chain-runner";
import type { ChainRunSummary, CheckpointStage, RunSnapshot } from "../contracts/chapter-chain";
import type { SkillExecutor } from "../contracts/workflow-runtime";

/** How the chapter begins, given what may be under way in the project. */
export type ChapterStart =
  | { way: "fresh"; brief?: ChapterBrief }
  /** A paused run is given up for a new one. `retiredStage`: it waited where no run waits any more. */
  | { way: "anew"; retiredStage?: RetiredStage }
  /** With the brief that the stored run was started with. */
  | { way: "onwards"; brief?: ChapterBrief; redoFrom?: string; run?: RunSnapshot }
  | { way: "refused"; heldBy: string };

export interface ChapterRequest {
  projectPath: string;
  sessionId: string;
  episodeId: string;
  chapterBrief?: ChapterBrief;
}

/** Looks without taking the project and without changing anything. */
export function findChapterStart(
  runtime: Pick<SkillExecutor, "getChainSnapshot">,
  request: ChapterRequest,
): ChapterStart {
  const { projectPath, sessionId, episodeId } = request;
  const holder = findActiveChain(projectPath);
  if (!holder) return findBrokenOffStart(request);
  if (holder.isRunning || holder.sessionId !== sessionId) return { way: "refused", heldBy: holder.sessionId };

  const paused = runtime.getChainSnapshot(sessionId);
  if (!paused) return { way: "anew" };
  const pausedEpisodeId = resolveEpisodeId(paused.artifacts.chapter_brief_input);
  if (pausedEpisodeId !== undefined && pausedEpisodeId !== episodeId) {
    // Its text waits for the author.
    return isSuspendedBeforeDraft(paused) ? { way: "anew" } : { way: "refused", heldBy: sessionId };
  }
  const retiredStage = discardedLegacyPause(paused);
  if (retiredStage) return { way: "anew", retiredStage };
  return onwardsWith(paused, request);
}

/**
 * A run that was stopped, has failed or ended with the program goes on once its plan has passed: nobody pays for the same
 * chapter twice.
 */
function findBrokenOffStart(request: ChapterRequest): ChapterStart {
  const { projectPath, episodeId } = request;
  const kept = findKeptRun(projectPath, episodeId);
  if (!kept) return { way: "fresh" };
  const run = { ...kept.run, projectPath };
  const start = onwardsWith(run, request);
  if (start.way !== "onwards") return { way: "fresh" };
  const { brief } = start;
  const { nodeId: reviewer } = BRIEF_REVIEWER_CONTRACT;
  if (!run.completedNodes.includes(reviewer) || run.pendingNodes.includes(reviewer)) return { way: "fresh", brief };
  // What ended the run has mostly kept the review from taking place, too.
  return { way: "onwards", brief, run, redoFrom: isUnreviewed(run) ? READER_AUDIT_CONTRACT.nodeId : undefined };
}

/** The run's artifact that says what the author had planned for the chapter. */
export const PLAN_HASH_KEY = "plan_hash";

export const planHashOf = (artifacts: RunSnapshot["artifacts"]): string =>
  computeBriefHash([episodePlanForPrompt(artifacts), chapterScenesForPrompt(artifacts)]);

/** Nothing was written yet, and the author has planned the chapter anew since. */
export function isPlanOutdated(start: ChapterStart, artifacts: RunSnapshot["artifacts"]): boolean {
  const former = start.way === "onwards" ? start.run?.artifacts : undefined;
  if (!former || isFilledText(recordOf(former[DRAFT_KEY])?.text)) return false;
  return former[PLAN_HASH_KEY] !== planHashOf(artifacts);
}

/** A changed brief asks for another chapter. */
function onwardsWith(run: RunSnapshot, { chapterBrief }: ChapterRequest): ChapterStart {
  const storedBrief = briefFromChapterBriefInput(run);
  if (chapterBrief && storedBrief && stableStringify(chapterBrief) !== stableStringify(storedBrief)) {
    return { way: "anew" };
  }
  return { way: "onwards", brief: chapterBriefSchema.safeParse(storedBrief).data };
}

function isSuspendedBeforeDraft({ artifacts }: RunSnapshot): boolean {
  return isResearchSuspended(artifacts) && !isFilledText(recordOf(artifacts[DRAFT_KEY])?.text);
}

function isResearchSuspended({ research_brief }: RunSnapshot["artifacts"]): boolean {
  return Object.hasOwn(recordOf(research_brief) ?? {}, "suspended");
}

export type RetiredStage = "draft" | "verdict";

/** Where runs used to wait for the author before the chain got its present order. */
const LEGACY_PAUSE_STAGES_BY_NODE: ReadonlyMap<string, RetiredStage> = new Map([
  ["draft-writer-agent", "draft"],
  ["route-agent", "verdict"],
]);

/** The stage at which the run waits, if nothing could answer it there any more. */
export function discardedLegacyPause(run: RunSnapshot): RetiredStage | undefined {
  const { runId, status, escalatePause, currentNodeId, artifacts } = run;
  if (status !== "paused" || escalatePause || !currentNodeId) return undefined;
  const stage = LEGACY_PAUSE_STAGES_BY_NODE.get(currentNodeId);
  if (!stage || liveCheckpointStages().has(stage)) return undefined;
  // A run that was escalated before still holds that run's acceptance while it waits for the last word on its text.
  const isAccepted = recordOf(artifacts.chapter_accept)?.runId === runId;
  const isRetired = stage === "draft" ? !isResearchSuspended(artifacts) : isAccepted;
  return isRetired ? stage : undefined;
}

/** Every stage at which a run waits in some permission mode. */
export function liveCheckpointStages(): ReadonlySet<CheckpointStage> {
  return new Set(["auto", "suggest", "readonly"].flatMap((mode) => deriveCheckpointPolicy(mode)?.pauseStages ?? []));
}

/** What the run was asked for; runs of older programs hold the brief without a frame. */
export function briefFromChapterBriefInput({ artifacts }: RunSnapshot): Record<string, unknown> | undefined {
  const input = recordOf(artifacts.chapter_brief_input);
  return recordOf(input?.brief) ?? input;
}

export function isRefusedAsBusy({ status, errors }: Pick<ChainRunSummary, "status" | "errors">): boolean {
  return status === "error" && errors.some((error) => error.startsWith(CHAIN_RUN_ACTIVE_ERROR_PREFIX));
}

/** The session whose run holds the project, by the words of a refused start. */
export function parseChainRunActiveHolder(errors: readonly string[]): string | undefined {
  const refusal = errors.find((error) => error.startsWith(CHAIN_RUN_ACTIVE_ERROR_PREFIX));
  const lead = `${CHAIN_RUN_ACTIVE_ERROR_PREFIX}|heldBy=`;
  return refusal?.startsWith(lead) ? refusal.slice(lead.length) || undefined : undefined;
}
