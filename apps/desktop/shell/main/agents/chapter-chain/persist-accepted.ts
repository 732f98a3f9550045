import { archiveDraftOnce, type ChainRunSummary, makeChapterOf, type RunSnapshot } from "@tessary/desktop-agent";
import { type ChapterAcceptance, describeAcceptSkip, errorMessage, recordOf } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ChapterLanding } from "./accept-chapter";
import type { ChapterRun } from "./chapter-run";

export interface PersistenceNeeds {
  landChapter: ChapterLanding;
  log: Logger;
}

export interface PersistenceOptions {
  /** "review" leaves the text to the author, who accepts it on the page. */
  mode: "direct" | "review";
  /** Somebody has decided on the escalation, and for this text. */
  isTrusted: boolean;
}

/** What has landed of a run's text. Travels with its artifacts. */
const LANDED_KEY = "landed_text";

/** Undefined when the text that the run has now was never written, also where an earlier one was. */
export function landedText({ artifacts }: RunSnapshot): ChapterAcceptance | undefined {
  const landed = artifacts[LANDED_KEY] as ChapterAcceptance | undefined;
  return landed?.candidate.content === recordOf(artifacts["draft.initial"])?.text ? landed : undefined;
}

/** Writes the run's text into its chapter, once. Throws when that cannot be, and then nothing is written. */
export async function landText(
  { landChapter }: Pick<PersistenceNeeds, "landChapter">,
  { acceptance, projectPath }: Pick<ChapterRun, "acceptance" | "projectPath">,
  record: RunSnapshot,
  options?: Parameters<ChapterLanding>[2],
): Promise<ChapterAcceptance> {
  const former = landedText(record);
  if (former) return former;
  const accepted = acceptance.acceptText(record);
  if ("skipReason" in accepted) throw new Error(describeAcceptSkip(accepted.skipReason));
  const { chapterId } = await landChapter(projectPath, accepted, options);
  const landed = { ...accepted, chapterId };
  record.artifacts[LANDED_KEY] = landed;
  return landed;
}

/** What a run has written and may keep goes into the manuscript. `summary` then says where it is, or why it is nowhere. */
export async function persistChapterAcceptIfNeeded(
  needs: PersistenceNeeds,
  run: ChapterRun,
  summary: ChainRunSummary,
  { mode, isTrusted }: PersistenceOptions,
): Promise<void> {
  const { landChapter, log } = needs;
  const { acceptance, projectPath, runtime, sessionId, tag } = run;
  const { routeDecision, status, derivationStale } = summary;
  const record = runtime.getChainSnapshot(sessionId);
  // Every run stores its record before it has a text.
  if (!record) return;
  const isEscalated = routeDecision?.decision === "escalate_user";
  if (isEscalated && !isTrusted) {
    log.info({ tag, projectPath }, "escalated chapter is left to the author");
    if (mode === "direct") {
      const place = "正文在 summary.draftText，裁决信息在 escalateFindings";
      summary.errors.push(`灰区裁决：chapter_accept 候选未落盘（dogfood IPC 无裁决 UI）；${place}`);
    }
    return;
  }
  // A run that waits or has failed still holds the decision on a former text.
  const isDecided = isEscalated || routeDecision?.decision === "accept_as_truth";
  if (!isDecided || !(status === "completed" || derivationStale)) return;

  try {
    if (mode === "direct") {
      summary.chapter_accept = await landText(needs, run, record, { isReadBack: status === "completed" });
      summary.chapterPersisted = true;
      return;
    }
    const accepted = acceptance.acceptText(record);
    if ("skipReason" in accepted) throw new Error(describeAcceptSkip(accepted.skipReason));
    const isNew = accepted.chapterId === accepted.episodeId;
    summary.chapter_accept = isNew
      ? await makeChapterOf(accepted, (text) => landChapter(projectPath, text, { isReadBack: true }))
      : accepted;
    log.info({ tag, projectPath, chapterId: accepted.chapterId }, "chapter waits for the author's review");
  } catch (error) {
    const err = errorMessage(error);
    log.error({ tag, projectPath, err }, "accepted chapter could not be written");
    summary.errors.push(`chapter persist failed: ${err}`);
  }
}

/** A record holds the whole scene graph. Once its text has landed and the ledgers have read it, nobody goes on with it. */
export function forgetFinishedRun(
  { runtime, sessionId }: ChapterRun,
  { status, chapterPersisted }: ChainRunSummary,
): void {
  if (status === "completed" && chapterPersisted) runtime.clearChainSnapshot(sessionId);
}

/**
 * A run outside any conversation that has failed is begun anew, never gone on with. Its draft lies in the archive of drafts
 * by then; where the disk refuses that, the record stays.
 */
export function forgetFailedRun(
  { log }: Pick<PersistenceNeeds, "log">,
  { runtime, sessionId, projectPath, stop }: ChapterRun,
  { status, draftText, derivationStale }: ChainRunSummary,
  episodeId: string,
): void {
  if ((status !== "error" && status !== "aborted") || derivationStale) return;
  try {
    if (draftText && !stop.aborted) archiveDraftOnce(projectPath, episodeId, draftText);
    runtime.clearChainSnapshot(sessionId);
  } catch (error) {
    log.warn({ projectPath, err: errorMessage(error) }, "draft of a failed run could not be archived");
  }
}
