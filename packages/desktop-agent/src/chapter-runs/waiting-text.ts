import {
  acceptText,
  errorMessage,
  isFilledText,
  type ReviewedDraft,
  recordOf,
  type WaitingChapter,
} from "@tessary/shared-contracts";
import { archiveDraftOnce } from "../chapter-candidates/draft-archive";
import { findKeptRun, forgetKeptRun, type KeptRun, writeKeptRun } from "../chapter-candidates/kept-runs";
import {
  findWaitingChapter,
  forgetWaitingChapter,
  keepWaitingChapter,
  writeWaitingChapter,
} from "../chapter-candidates/waiting-chapters";
import { CHAIN_ID_KEY, type ChapterChain, type OnAccept, type RunSnapshot } from "../contracts/chapter-chain";
import { normalizeProjectKey } from "../files/project-key";
import { logger } from "../runs/logger";
import { getDefaultRunStateStore, type RunStateStore } from "../runs/run-state-store";
import { findActiveChain, isChainRunningFor, releaseActiveChainGuardForSession } from "./chain-guard";

type Artifacts = RunSnapshot["artifacts"];

export function draftTextOf(artifacts: Readonly<Artifacts>): string {
  const text = recordOf(artifacts["draft.initial"])?.text;
  return isFilledText(text) ? text : "";
}

function episodeIdOf({ artifacts }: Pick<RunSnapshot, "artifacts">): string | undefined {
  const episodeId = recordOf(artifacts.chapter_brief_input)?.episodeId;
  return isFilledText(episodeId) ? episodeId : undefined;
}

/** What a run gets from the project at its start, and again when it goes on after a restart: it may have changed, and is long. */
const STORY_KEYS: ReadonlySet<string> = new Set([
  ...["scene_graph", "episode_outlines", "asset_cards", "settings_context", "settings_context_report"],
  ...["promise_registry", "info_release_map", "emotion_curve", "growth_curve", "story_decisions", "genreContract"],
  ...["style_context", "cast_relations", "presence_signal", "project_theme", "outline_phases", "arc_snapshot"],
]);

/** Undefined for a run that tells no episode. */
export function keptFormOf({ projectPath: _, ...run }: RunSnapshot): Pick<KeptRun, "episodeId" | "run"> | undefined {
  const episodeId = episodeIdOf(run);
  if (episodeId === undefined) return undefined;
  const artifacts = Object.fromEntries(Object.entries(run.artifacts).filter(([key]) => !STORY_KEYS.has(key)));
  return { episodeId, run: { ...run, artifacts } };
}

/** Among a run's artifacts, once its text lies on disk: when it waits there no more, the author has decided on it. */
const KEPT_KEY = "kept_text";

/** Where the run does not know of it, that was on another computer that shares the project. */
export const isTextSettled = (run: RunSnapshot): boolean =>
  run.artifacts[KEPT_KEY] === true && findRunText(run) === undefined;

/** The text that waits on disk, once the author has corrected it, be it on another computer. */
export function correctedTextOf(run: RunSnapshot): string | undefined {
  const waiting = run.artifacts[KEPT_KEY] === true ? findRunText(run) : undefined;
  return waiting?.isCorrected ? waiting.data.candidate.content : undefined;
}

interface KeptText {
  sessionId: string;
  onAccept?: OnAccept;
}

/** Undefined when the run has no text, or tells no episode. */
function waitingTextOf(run: RunSnapshot, { sessionId, onAccept }: KeptText): WaitingChapter | undefined {
  const episodeId = episodeIdOf(run);
  const createdAt = new Date().toISOString();
  if (episodeId === undefined) return undefined;
  const placed = onAccept?.(run, { nowISO: createdAt });
  const accepted =
    placed && "chapterId" in placed ? placed : acceptText(run, { nowISO: createdAt, episodeId, document: {} });
  if ("skipReason" in accepted) return undefined;
  const { candidate, ...told } = accepted;
  const isCorrected = recordOf(run.artifacts["draft.initial"])?.isCorrected === true;
  const data = { ...told, episodeId, candidate: { ...candidate } };
  return { sessionId, createdAt, ...(isCorrected && { isCorrected }), data };
}

/** The run's text waits for the author from now on. Where the disk refuses, it waits only as long as its window. */
export function keepRunText(run: RunSnapshot, kept: KeptText): { correctedDraft?: string } {
  const { projectPath } = run;
  run.artifacts[KEPT_KEY] = false;
  try {
    const waiting = waitingTextOf(run, kept);
    if (!waiting) return {};
    const replaced = keepWaitingChapter(projectPath, waiting);
    run.artifacts[KEPT_KEY] = true;
    return replaced;
  } catch (error) {
    logger.warn({ projectPath, err: errorMessage(error) }, "waiting chapter not kept → it ends with its window");
    return {};
  }
}

/** The ledgers know the text now, whatever the author decides. */
export function noteReadBack(run: RunSnapshot): void {
  const { projectPath, artifacts } = run;
  const waiting = findRunText(run);
  if (!waiting?.data.candidate.content.includes(draftTextOf(artifacts))) return;
  try {
    writeWaitingChapter(projectPath, { ...waiting, isReadBack: true });
  } catch (error) {
    logger.warn({ projectPath, err: errorMessage(error) }, "waiting chapter not marked as read by the ledgers");
  }
}

export function findRunText(run: RunSnapshot): WaitingChapter | undefined {
  const episodeId = episodeIdOf(run);
  return episodeId === undefined ? undefined : findWaitingChapter(run.projectPath, { chapterId: episodeId, episodeId });
}

/**
 * Puts the author's words into the run that waits with a text, and into the text itself: whatever goes on with either has
 * them. Throws when no text waits there, or the disk refuses.
 */
export function correctWaitingText(
  runState: Pick<RunStateStore, "getChainSnapshot">,
  chain: Pick<ChapterChain, "applyEditedDraft">,
  { projectPath, sessionId, chainId, text }: ReviewedDraft & { projectPath: string },
): void {
  const run = runState.getChainSnapshot(sessionId);
  const isOver = run === undefined || run.status === "completed" || isChainRunningFor(sessionId);
  // A copied project has the same sessions.
  const isElsewhere = run && normalizeProjectKey(run.projectPath) !== normalizeProjectKey(projectPath);
  const isOther = chainId !== undefined && run?.artifacts[CHAIN_ID_KEY] !== chainId;
  if (isOver || isElsewhere || isOther || !run.artifacts["draft.initial"]) {
    throw new Error(`No draft waits in the session ${sessionId}`);
  }
  // A text that has landed waits no more, also where its ledgers have failed. Another one has to land again.
  const former = findRunText(run);
  const known = draftTextOf(run.artifacts);
  if (known === text && (run.status !== "paused" || former)) return;
  run.artifacts = chain.applyEditedDraft(run.artifacts, text);
  run.status = "paused";
  const form = keptFormOf(run);
  const keptRun = form && findKeptRun(projectPath, form.episodeId);
  if (keptRun) writeKeptRun(projectPath, { ...keptRun, ...form });
  const kept = former ?? waitingTextOf(run, { sessionId });
  if (!kept) return;
  // Two computers that share the project may have corrected it: what gives way stays in the archive.
  const other = former?.data.candidate.content ?? known;
  if (form && other !== known) archiveDraftOnce(projectPath, form.episodeId, other === text ? known : other);
  const { isReadBack: _outdated, ...waiting } = kept;
  const candidate = { ...kept.data.candidate, content: text, wordCount: text.replace(/\s/g, "").length };
  writeWaitingChapter(run.projectPath, { ...waiting, isCorrected: true, data: { ...kept.data, candidate } });
}

/** The author has decided on the text. Its run has nothing left to wait for, and nobody goes on with one that is over. */
export function settleWaitingChapter(projectPath: string, told: Parameters<typeof forgetWaitingChapter>[1]): void {
  const writtenBy = findWaitingChapter(projectPath, told)?.sessionId;
  forgetWaitingChapter(projectPath, told);
  forgetKeptRun(projectPath, told.episodeId ?? told.chapterId);
  const runState = getDefaultRunStateStore();
  for (const sessionId of new Set([findActiveChain(projectPath)?.sessionId, writtenBy])) {
    if (sessionId === undefined || isChainRunningFor(sessionId)) continue;
    const run = runState.getChainSnapshot(sessionId);
    if (run === undefined || run.status === "running") continue;
    const isElsewhere = normalizeProjectKey(run.projectPath) !== normalizeProjectKey(projectPath);
    if (isElsewhere || episodeIdOf(run) !== told.episodeId) continue;
    releaseActiveChainGuardForSession(sessionId);
    runState.clearChainSnapshot(sessionId);
  }
}
