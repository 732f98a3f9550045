import { type ChainRunSummary, makeChapterOf } from "@tessary/desktop-agent";
import { describeAcceptSkip, errorMessage } from "@tessary/shared-contracts";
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

/** What a run has written and may keep goes into the manuscript. `summary` then says where it is, or why it is nowhere. */
export async function persistChapterAcceptIfNeeded(
  { landChapter, log }: PersistenceNeeds,
  { acceptance, projectPath, runtime, sessionId, tag }: ChapterRun,
  summary: ChainRunSummary,
  { mode, isTrusted }: PersistenceOptions,
): Promise<void> {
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

  const accepted = acceptance.acceptText(record);
  if ("skipReason" in accepted) {
    summary.errors.push(`accept 未持久化——${describeAcceptSkip(accepted.skipReason)}`);
    return;
  }
  try {
    if (mode === "direct") {
      const { chapterId } = await landChapter(projectPath, accepted, { isReadBack: status === "completed" });
      summary.chapter_accept = { ...accepted, chapterId };
      summary.chapterPersisted = true;
      return;
    }
    const isNew = accepted.chapterId === accepted.episodeId;
    summary.chapter_accept = isNew
      ? await makeChapterOf(accepted, (text) => landChapter(projectPath, text, { isReadBack: true }))
      : accepted;
    log.info({ tag, projectPath, chapterId: accepted.chapterId }, "chapter waits for the author's review");
  } catch (error) {
    const err = errorMessage(error);
    log.error({ tag, projectPath, chapterId: accepted.chapterId, err }, "accepted chapter could not be written");
    summary.errors.push(`chapter persist failed: ${err}`);
  }
}
