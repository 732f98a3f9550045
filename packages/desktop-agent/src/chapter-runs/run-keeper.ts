import { existsSync } from "node:fs";
import { type BrokenOffRun, type ChainEvent, errorMessage } from "@tessary/shared-contracts";
import {
  archiveHalfWritten,
  findBrokenOffRun,
  findLastRun,
  forgetKeptRun,
  type KeptRun,
  listKeptRuns,
  writeKeptRun,
} from "../chapter-candidates/kept-runs";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { normalizeProjectKey } from "../files/project-key";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { findActiveChain, releaseActiveChainGuardForSession, takeChainGuard } from "./chain-guard";
import { draftTextOf, findRunText, keepRunText, keptFormOf } from "./waiting-text";

/** What is being written is on disk after so long at the latest. */
const TOLD_EVERY_MS = 3000;

/** Has a chapter's run outlive the program: as it stands before each of its nodes, and with all that the window sees. */
export function createRunKeeper(projectPath: string, sessionId: string) {
  clearAwayLastRun(projectPath);
  const told: ChainEvent[] = [];
  let kept: KeptRun | undefined;
  let nextWrite: NodeJS.Timeout | undefined;
  function write(): void {
    clearTimeout(nextWrite);
    nextWrite = undefined;
    if (kept) writeKeptRun(projectPath, kept);
  }

  return {
    keep(run: RunSnapshot): void {
      const form = keptFormOf(run);
      if (!form) return;
      kept = isOver(run) ? undefined : { ...form, sessionId, told };
      write();
      if (!kept) forgetKeptRun(projectPath, form.episodeId);
    },
    tell(event: ChainEvent): void {
      // Whom the provider has given way to is news for the moment only.
      if (event.type === "model-fallback") return;
      addEvent(told, event);
      // By then the author may have decided on a run that has ended.
      if (kept?.run.status === "running") nextWrite ??= setTimeout(write, TOLD_EVERY_MS).unref();
    },
  };
}

/** Once its text has landed, what the ledgers lack of it is read from the chapter itself. */
function isOver(run: RunSnapshot): boolean {
  const { status, completedNodes, pendingNodes } = run;
  const isJudged = completedNodes.includes("route-agent") && !pendingNodes.includes("route-agent");
  return status === "completed" || status === "blocked" || (isJudged && findRunText(run) === undefined);
}

/** The pieces of an answer are joined as they come. Its text is of use only until the node is done. */
function addEvent(told: ChainEvent[], event: ChainEvent): void {
  const last = told.at(-1);
  const isNext =
    event.type === "chain-delta" &&
    last?.type === "chain-delta" &&
    last.data.messageId === event.data.messageId &&
    last.data.channel === event.data.channel;
  if (isNext) last.data.delta += event.data.delta;
  else told.push(structuredClone(event));
  if (event.type !== "chain-node-done" || event.data.status !== "done") return;
  const isSpent = ({ type, data }: ChainEvent) =>
    type === "chain-delta" && data.channel === "text" && data.nodeId === event.data.nodeId;
  told.splice(0, told.length, ...told.filter((former) => !isSpent(former)));
}

/** The next run takes its place in the window. What it had begun to write lies in the archive from then on. */
function clearAwayLastRun(projectPath: string): void {
  for (const kept of listKeptRuns(projectPath)) {
    if (kept.told.length === 0) continue;
    try {
      archiveHalfWritten(projectPath, kept);
      writeKeptRun(projectPath, { ...kept, told: [] });
    } catch (error) {
      logger.warn(
        { projectPath, err: errorMessage(error) },
        "half written chapter not archived → it stays where it is",
      );
    }
  }
}

/**
 * The project's last run, for a window that has not followed it. One that waited for the author when the program ended waits
 * for them again, as long as its conversation is there.
 */
export function takeUpLastRun(
  { runState, chapterChain }: Pick<RuntimeParts, "runState" | "chapterChain">,
  projectPath: string,
  hasSession: (sessionId: string) => boolean,
): BrokenOffRun | undefined {
  const kept = findLastRun(projectPath);
  if (!kept || findActiveChain(projectPath)?.isRunning) return undefined;
  const { sessionId, told } = kept;
  const { chapterId, episodeId } = findRunText({ ...kept.run, projectPath })?.data ?? {};
  const last = { sessionId, told, ...(chapterId !== episodeId && { chapterId }) };
  if (kept.run.status !== "paused") return last;
  let known = runState.getChainSnapshot(sessionId);
  if (known?.status === "paused" && !existsSync(known.projectPath)) {
    // The project's folder has another name by now.
    releaseActiveChainGuardForSession(sessionId);
    runState.clearChainSnapshot(sessionId);
    known = undefined;
  }
  // A copied project has the same sessions.
  const isKnownHere = normalizeProjectKey(known?.projectPath ?? projectPath) === normalizeProjectKey(projectPath);
  if ((known && known.status !== "paused") || !isKnownHere || !chapterChain || !hasSession(sessionId)) return undefined;
  const run = known ?? { ...kept.run, projectPath };
  if (!known) {
    const guard = takeChainGuard(projectPath, sessionId, true);
    if ("heldBy" in guard) return undefined;
    runState.setChainSnapshot(sessionId, run);
    guard.runEnded(true);
  }
  const end = told.at(-1);
  const pauseKind = end?.type === "chain-node-done" ? end.data.pauseKind : undefined;
  const pausedStage = pauseKind === "escalate" ? undefined : pauseKind;
  return { ...last, pause: chapterChain.summarizeRunSnapshot(run, pausedStage && { pausedStage }) };
}

/** A text that was finished when its run ended with the program waits for the author, as after any other end. */
export function offerBrokenOffText(projectPath: string): void {
  const kept = findBrokenOffRun(projectPath);
  if (!kept || findActiveChain(projectPath)?.isRunning) return;
  const run = { ...kept.run, projectPath };
  if (draftTextOf(run.artifacts) && !findRunText(run)) keepRunText(run, kept);
}
