import type { RevisionIntent } from "@tessary/shared-contracts";

/** `ChapterReviewPanel` in `chapter-review`: every pause but the final one. Nothing without a review that waits. */
export interface ChapterReviewPanelProps {
  /** Without one, the conversation in view is meant. */
  sessionId?: string;
}

/** `EscalateAdjudicationCard` in `escalation`: what the run could not decide. */
export interface EscalateAdjudicationCardProps {
  sessionId: string;
}

/** `FinalReviewCard` in `final-review`. It fills its place, scrolls its own text and keeps its buttons in view. */
export interface FinalReviewCardProps {
  sessionId: string;
  chapterTitle: string | null;
}

/** `RevisionIntentConfirmCard` in `revision-intent-card`. */
export interface RevisionIntentConfirmCardProps {
  compiledIntent: RevisionIntent;
  /** A decision or a compilation of the same run is on its way. */
  inFlight: boolean;
  onConfirm(intent: RevisionIntent): void;
  onCancel(): void;
}
