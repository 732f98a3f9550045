/*
 * Carries one decision on a paused chapter run to the desktop side and writes the answer back into
 * the store. The decision passes a guard, the author's corrections are saved, the request goes
 * out, and the answer is sorted into a new pause, a busy chain, a run that is gone, an
 * interruption or an end. The state is keyed by conversation, so an answer can land after the
 * author has moved on. An interruption leaves the pause in place to be decided again, while an end
 * clears it and hands over patches and toasts.
 */
import {
  errorMessage,
  planFindingRows,
  type ResumeChapterChainInput,
  type ResumedChapterRun,
  recordOf,
} from "@tessary/shared-contracts";
import { type EscalateFindingsEntry, projectEscalateFindingItems } from "../../agent-panel/escalate-findings";
import { isSessionDeleted } from "../../agent-panel/events/session-memory";
import type { PausedReview, ReviewAction } from "../../agent-panel/records";
import { parseChainBusyError } from "../../agent-panel/run-busy";
import { translate } from "../../locales/translate";
import { showBusyToast } from "../agent/busy-toast";
import type { CreateSlice } from "../create-slice";
import { withEntry } from "../keyed-records";
import { useToastStore } from "../toasts";
import { nextPause, type OutcomeToast, resumeFailed, runOutcome } from "./run-outcome";
import { tellKeptDrafts } from "./tell-kept-drafts";
import { withWrittenChapter } from "./written-chapter";

/** The author's decision on a paused run, and what goes with it. */
export type ReviewDecision = { action: ReviewAction } & Omit<
  ResumeChapterChainInput,
  "action" | "projectPath" | "sessionId" | "chainId" | "chapterId"
>;

/**
 * Hands the author's decision to the paused run. A redo takes minutes: what the answer says of its conversation is kept
 * whatever project is open by then, and only the toasts are left out.
 */
export const createResumeRun: CreateSlice<(sessionId: string, decision: ReviewDecision) => Promise<void>> =
  (set, get, desktop) => async (sessionId, decision) => {
    const projectPath = get().currentProject?.path;
    // Nothing is awaited between this check and the flag being set, so a second press in the same
    // conversation cannot slip in between.
    if (!projectPath || get().reviewResumingBySession[sessionId]) return;
    const paused = get().pausedReviewBySession[sessionId];
    const { action } = decision;
    const setResuming = (isResuming: boolean) =>
      set((state) => ({
        reviewResumingBySession: withEntry(state.reviewResumingBySession, sessionId, isResuming || null),
      }));

    setResuming(true);
    // Whatever the action, the request waits until the disk has answered; undefined means there is
    // nothing to wait for. A failed save stops only a redo, and the other decisions go on.
    const corrections = get().keepReviewedText(sessionId);
    // Another draft would take the place of words that are nowhere else.
    if (corrections && !(await corrections) && action === "redo") {
      setResuming(false);
      const locale = get().resolvedLocale;
      const names = paused?.draftTitle || translate(locale, "writing.run.fallbackTitle");
      tell({ message: translate(locale, "fileEditor.saveFailedToast", { names }), level: "error" });
      return;
    }
    let answer: ResumedChapterRun;
    try {
      const { chainId, chapterId } = paused ?? {};
      // Ids that are missing are left out of the request instead of being sent as undefined.
      const reviewed = { ...(chainId && { chainId }), ...(chapterId && { chapterId }) };
      answer = await desktop.resumeChapterChain({ projectPath, sessionId, ...reviewed, ...decision });
    } catch (error) {
      // The flag has to fall on the failing path too, or the guard at the top would turn away
      // every later decision for this conversation.
      setResuming(false);
      // A failed abort still takes the pause away, since the author wanted to be rid of it. After
      // any other failure the pause stays, so the same decision can be made again.
      if (action === "abort") {
        get().clearPausedReviewFor(sessionId);
        tell(resumeFailed(errorMessage(error), get().resolvedLocale));
      } else {
        tell(interrupted(errorMessage(error)));
      }
      return;
    }
    setResuming(false);
    // The conversation may have been deleted during the wait, and its answer must not bring
    // entries back under that id.
    if (!isSessionDeleted(sessionId)) take(answer);

    // The order of the cases matters: each one returns, and only an answer that none of them
    // claims reaches the clearing at the end.
    function take(given: ResumedChapterRun) {
      // A model may leave out the title, and the plan has one.
      const draftTitle = given.draftTitle || paused?.draftTitle || get().chainRunBySession[sessionId]?.draftTitle;
      const answer = { ...given, ...(draftTitle && { draftTitle }) };
      const { status, errors = [], correctedDraft } = answer;
      if (correctedDraft && isProjectOpen()) tellKeptDrafts(get().resolvedLocale, [correctedDraft]);
      if (status === "paused") {
        const { review, findings } = shownPause(answer, paused);
        // Notes are dropped only once a pause has come back for a decision that could use them.
        // After an interruption they are still there for the next try.
        if (action === "redo" || decision.feedback) get().setRedoNotes(sessionId, "");
        if (decision.revisionIntent) get().setPassageWish(sessionId, "");
        get().setPausedReview(sessionId, review);
        // A redo that pauses without findings passes null and so replaces the old ones. A
        // "continue" without findings leaves the earlier ones standing, because its draft is still
        // the same.
        if (isNewDraft() || findings) setFindings(findings);
        return;
      }
      const busy = status === "error" ? parseChainBusyError(errors) : undefined;
      if (busy) {
        if (isProjectOpen()) showBusyToast(get, busy);
        return;
      }
      // On another computer, the author may have decided on the text already.
      const isOver = status === "error" && errors.some((error) => error.startsWith("no paused chain"));
      // With a changed draft in hand the pause is not cleared here: an accept that stored nothing
      // falls through to the interruption below, which keeps it.
      if (isOver && !decision.editedDraft) {
        get().clearPausedReviewFor(sessionId);
        tell(resumeFailed(errors.join("; "), get().resolvedLocale));
        void get().loadWaitingChapters();
        return;
      }
      // Once the text is in the manuscript, only the ledgers have not read it to its end.
      if (action !== "abort" && !answer.chapterPersisted && (status === "aborted" || status === "error")) {
        tell(interrupted(status === "error" ? errors.join("; ") : ""));
        return;
      }
      // An abort writes no chapter, so the run's record is left alone. Otherwise the id from the
      // acceptance wins over the one the pause had.
      if (action !== "abort") {
        const written = {
          chapterId: answer.chapter_accept?.chapterId ?? paused?.chapterId,
          draftTitle,
        };
        set((state) => ({ chainRunBySession: withWrittenChapter(state.chainRunBySession, sessionId, written) }));
      }
      get().clearPausedReviewFor(sessionId);
      get().setRedoNotes(sessionId, "");
      get().setPassageWish(sessionId, "");
      if (isNewDraft()) setFindings(null);
      const { patches, toasts } = runOutcome({ sessionId, action, answer, locale: get().resolvedLocale });
      // Patches are set whichever project is open; only the toasts go through the project check in
      // tell.
      for (const patch of patches) get().setPendingPatch(sessionId, patch);
      for (const toast of toasts) tell(toast);
    }

    /** The findings were about the draft that has gone. */
    function isNewDraft(): boolean {
      return action === "accept" || action === "redo";
    }

    function setFindings(findings: EscalateFindingsEntry | null) {
      set((state) => ({
        escalateFindingsBySession: withEntry(state.escalateFindingsBySession, sessionId, findings),
      }));
    }

    // Compares with the path read when the decision was made, not with the project open when the
    // answer arrives.
    function isProjectOpen(): boolean {
      return get().currentProject?.path === projectPath;
    }

    function tell({ message, level, duration }: OutcomeToast) {
      if (isProjectOpen()) useToastStore.getState().showToast(message, level, duration);
    }

    function interrupted(reason: string): OutcomeToast {
      const locale = get().resolvedLocale;
      const message = reason
        ? translate(locale, "agent.reviewInterruptedKeptWithReason", { reason })
        : translate(locale, "agent.reviewInterruptedKept");
      return { message, level: "warning", duration: 6000 };
    }
  };

/** A run that could not decide by itself has findings to show, and no review. */
export function shownPause(answer: ResumedChapterRun, paused: Pick<PausedReview, "chapterId"> | undefined) {
  // A research suspension counts as a pause even without a stage, and nextPause then shows it as
  // "draft". Without either, the review is null and only findings can be shown.
  const isEscalated = answer.pausedStage === undefined && !answer.researchSuspension;
  const hasFindings = answer.escalateFindings || answer.planEscalate;
  return {
    review: isEscalated ? null : nextPause(answer, paused),
    findings: hasFindings ? findingsOf(answer, paused) : null,
  };
}

function findingsOf(
  answer: ResumedChapterRun,
  paused: Pick<PausedReview, "chapterId"> | undefined,
): EscalateFindingsEntry {
  // A plan escalation wins over a route decision. With both present the source is "plan-review",
  // the route is "escalate" and the draft text is left out. With neither, the route is empty and
  // no source is set.
  const { planEscalate, routeDecision, escalateFindings } = answer;
  const origin = planEscalate
    ? ({ source: "plan-review", route: "escalate" } as const)
    : routeDecision
      ? ({ source: "reader-audit", route: routeDecision.decision } as const)
      : { route: "" };
  return {
    ...origin,
    ...(paused?.chapterId && { chapterId: paused.chapterId }),
    items: projectEscalateFindingItems(escalateFindings ?? planFindingRows(recordOf(planEscalate)?.findings)),
    ...(!planEscalate && answer.draftText && { draft: answer.draftText }),
    at: Date.now(),
  };
}
