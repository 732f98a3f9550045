/*
 * Sends a reviewed text to the main process if it differs from what was last kept for that review.
 * The returned function serves one session and gives undefined when there is nothing to send; the
 * registered flush does the same for all sessions with a reviewed text.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { getSessionProject } from "../../agent-panel/events/session-memory";
import type { PausedReview } from "../../agent-panel/records";
import { translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import { registerEditorContentFlush } from "../file-tabs/editor-flush";
import { awaitBeforeClose } from "../saves-under-way";

/**
 * Brings the author's corrections of a draft to the main process, where whatever goes on with it has them. Text that the
 * disk refused is sent again with every later save. Answers whether they are there.
 */
export const createCorrectionKeeping = (
  getState: AppStore["getState"],
  desktop: AppStore["desktop"],
): ((sessionId: string) => Promise<boolean> | undefined) => {
  // Keyed by the review object, so a new pause of the same session starts again from its own
  // draft.
  const keptTexts = new WeakMap<PausedReview, string>();

  function keep(sessionId: string): Promise<boolean> | undefined {
    const { pausedReviewBySession, reviewedTextBySession, currentProject, resolvedLocale } = getState();
    const review = pausedReviewBySession[sessionId];
    const text = reviewedTextBySession[sessionId];
    const projectPath = getSessionProject(sessionId) ?? currentProject?.path;
    if (!review || !text?.trim() || !projectPath) return undefined;
    if (text === (keptTexts.get(review) ?? review.draftContent)) return undefined;
    const { chainId } = review;
    // Both outcomes resolve, so callers get false instead of a rejection. A failed text is not
    // noted in `keptTexts`, which is why the next flush finds it different and sends it again.
    const save = desktop.keepReviewedDraft(projectPath, { sessionId, ...(chainId && { chainId }), text }).then(
      () => {
        keptTexts.set(review, text);
        return true;
      },
      (error) => {
        console.warn("[chapterReview] corrections are not on disk:", errorMessage(error));
        return false;
      },
    );
    awaitBeforeClose(review.draftTitle || translate(resolvedLocale, "writing.run.fallbackTitle"), save);
    return save;
  }

  registerEditorContentFlush(() => {
    for (const sessionId of Object.keys(getState().reviewedTextBySession)) void keep(sessionId);
  });
  return keep;
};
