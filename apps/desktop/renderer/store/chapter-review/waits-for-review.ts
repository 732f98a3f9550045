import type { AppState } from "../app-store";

type ReviewState = Pick<AppState, "chainRunBySession" | "pausedReviewBySession" | "reviewResumingBySession">;

/**
 * Whether a run can go on only by a decision of the author. That holds for a paused run, and for one that broke off when
 * it was to go on: its review, with the author's corrections, is still there and can be decided again.
 */
export function waitsForReview(
  { chainRunBySession, pausedReviewBySession, reviewResumingBySession }: ReviewState,
  sessionId: string,
): boolean {
  const status = chainRunBySession[sessionId]?.status;
  if (status === "paused") return true;
  const hasBrokenOff = status === "error" || status === "aborted";
  return hasBrokenOff && !!pausedReviewBySession[sessionId] && !reviewResumingBySession[sessionId];
}
