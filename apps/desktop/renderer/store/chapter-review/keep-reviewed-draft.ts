import { errorMessage } from "@tessary/shared-contracts";
import { getSessionProject } from "../../agent-panel/events/session-memory";
import type { PausedReview } from "../../agent-panel/records";
import type { AppStore } from "../app-store";
import { awaitBeforeClose } from "../saves-under-way";

const reviewedHere = new Set<string>();
const storedTexts = new WeakMap<PausedReview, string>();

/** Whether this window has the draft of the conversation under review itself. */
export const isReviewedHere = (sessionId: string): boolean => reviewedHere.has(sessionId);

/** Whether the text will be offered to the author at the next start. */
export const outlastsWindow = (review: PausedReview, text: string): boolean => storedTexts.get(review) === text;

export const createDraftKeeping =
  (getState: AppStore["getState"], desktop: AppStore["desktop"]) =>
  (sessionId: string, text: string): void => {
    reviewedHere.add(sessionId);
    const review = getState().pausedReviewBySession[sessionId];
    const projectPath = getSessionProject(sessionId) ?? getState().currentProject?.path;
    if (!review?.chapterId || !projectPath || !text.trim()) return;
    const { chapterId } = review;
    const store = async () => {
      try {
        await desktop.keepReviewedDraft(projectPath, { sessionId, chapterId, text });
        storedTexts.set(review, text);
      } catch (error) {
        console.warn("[chapterReview] the reviewed draft lies only in the window:", errorMessage(error));
      }
      // The window asks about corrections that are not stored.
      return true;
    };
    awaitBeforeClose(sessionId, store());
  };
