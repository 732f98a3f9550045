import type { EscalateFindingsEntry } from "../../agent-panel/escalate-findings";
import type { PausedReview } from "../../agent-panel/records";

export type ReviewPauseKind =
  | "final"
  | "suspension"
  | "brief"
  | "guard"
  | "draft"
  | "escalate"
  /** What there is to decide has not arrived yet. */
  | "pending"
  /** There is nothing to look at. */
  | "stub";

/** What there is to decide comes apart from the pause, and may take so long. */
export const PENDING_PAUSE_WINDOW_MS = 8000;

interface PauseInput {
  paused: boolean;
  pausedReview: PausedReview | undefined;
  escalateFindings: EscalateFindingsEntry | undefined;
  /** When the run last changed. */
  pausedUpdatedAt?: number;
  now?: number;
}

const KIND_OF_STAGE: ReadonlyMap<string, ReviewPauseKind> = new Map([
  ["brief", "brief"],
  ["revision-guard", "guard"],
]);

/** What a run that waits wants of the author. */
export function resolveReviewPauseKind(input: PauseInput): ReviewPauseKind | null {
  const { paused, pausedReview, escalateFindings, pausedUpdatedAt = Number.NaN, now = Number.NaN } = input;
  if (!paused) return null;
  if (pausedReview) {
    if (pausedReview.stage === "final") return "final";
    return pausedReview.researchSuspension ? "suspension" : (KIND_OF_STAGE.get(pausedReview.stage) ?? "draft");
  }
  if (escalateFindings && escalateFindings.items.length > 0) return "escalate";
  const elapsed = now - pausedUpdatedAt;
  return elapsed >= 0 && elapsed < PENDING_PAUSE_WINDOW_MS ? "pending" : "stub";
}
