/*
 * Flattens the summary of a chain run and the accept builder's place and skip reason into one
 * payload for the author. Facts that do not apply become undefined: no errors, no arc beats, or a
 * skip reason once the chapter is persisted. A patch count of 0 stays 0, since it is not passed
 * through the same fallback.
 */
import {
  type AcceptBuilder,
  type ChainCompletedPayload,
  type ChainRunSummary,
  isAuditLoopCapError,
} from "@tessary/desktop-agent";
import { givenFields } from "@tessary/shared-contracts";

/** What the leader tells the author of a run that went on without it. */
export function leaderReportOf(
  summary: ChainRunSummary,
  { place, skipped }: Pick<AcceptBuilder, "place" | "skipped">,
): ChainCompletedPayload {
  const { chapter_accept: accepted, routeDecision, storySync, arcEmergenceBeats = [], errors, status } = summary;
  // Reaching the audit loop cap is flagged on completed runs alone; with another status the error
  // still travels in errors.
  const isUnconverged = status === "completed" && errors.some(isAuditLoopCapError);
  return givenFields<ChainCompletedPayload>({
    runId: accepted?.runId ?? storySync?.runId ?? crypto.randomUUID(),
    chapterTitle: summary.draftTitle,
    chapterId: place.directChapterId ?? accepted?.chapterId,
    wordCount: summary.draftWordCount,
    routeDecision: routeDecision?.decision,
    routeReason: routeDecision?.reason,
    reviewVerdict: summary.reviewVerdict,
    chapterPersisted: summary.chapterPersisted,
    acceptPendingReview: (accepted && !summary.chapterPersisted) || undefined,
    acceptSkipReason: summary.chapterPersisted ? undefined : skipped.reason,
    storySyncPatchCount: storySync?.patches.length,
    storySyncLandedFields: summary.storySyncLanded?.fields,
    arcBeatCount: arcEmergenceBeats.length || undefined,
    derivationStale: summary.derivationStale,
    loopUnconverged: isUnconverged || undefined,
    errors: errors.length > 0 ? errors : undefined,
  });
}
