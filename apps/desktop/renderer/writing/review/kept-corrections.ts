import type { PausedReview } from "../../agent-panel/records";
import { outlastsWindow } from "../../store/chapter-review/keep-reviewed-draft";
import { registerUnsavedWork } from "../../store/file-tabs/unsaved-work";
import { useAppStore } from "../../store/use-app-store";

interface Correction {
  text: string;
  chapterTitle: string;
}

/** Each pause brings a record of its own, also where its draft reads the same: corrections never reach another draft. */
const corrections = new WeakMap<PausedReview, Correction>();

/** The author's text of a draft that is not accepted yet, whatever the page has shown since. */
export const correctedText = (review: PausedReview): string | undefined => corrections.get(review)?.text;

export function keepCorrection(review: PausedReview, correction: Correction): void {
  corrections.set(review, correction);
}

/** The chapters whose corrections would be gone with the window. */
export function correctedChapters(reviews: readonly PausedReview[]): string[] {
  return reviews.flatMap((review) => {
    const { text, chapterTitle } = corrections.get(review) ?? {};
    if (text === undefined || text === (review.draftContent ?? "") || outlastsWindow(review, text)) return [];
    return chapterTitle ?? [];
  });
}

registerUnsavedWork(() => correctedChapters(Object.values(useAppStore.getState().pausedReviewBySession)));
