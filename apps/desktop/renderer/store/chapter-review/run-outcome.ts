/*
 * Turns the answer of a resumed run into what the store and the author get from it, without
 * touching the store itself. A run that paused again becomes the next review card, with the
 * options that fit its stage. A run that has left its pause becomes a list of patches still to be
 * decided and a list of toasts. Both lists rest on the same distinction: a chapter or story change
 * that is already stored is only reported, and one that is not becomes a patch as well.
 */
import type { ChapterAcceptance, FieldPatchSet, ResumedChapterRun } from "@tessary/shared-contracts";
import type { PausedReview, ReviewAction } from "../../agent-panel/records";
import { toldText } from "../../locales/told-text";
import { type Lookup, type TextValues, translate } from "../../locales/translate";
import type { ToastLevel } from "../toasts";

export interface OutcomeToast {
  message: string;
  level: ToastLevel;
  /** Milliseconds; without one, as its level has it. */
  duration?: number;
}

/** What a run that has left its pause leaves to the author. */
export interface RunOutcome {
  patches: FieldPatchSet[];
  toasts: OutcomeToast[];
}

export interface AnsweredReview {
  sessionId: string;
  action: ReviewAction;
  answer: ResumedChapterRun;
  locale: string;
}

/** The next pause, as its card shows it. */
export function nextPause(
  answer: ResumedChapterRun,
  paused: Pick<PausedReview, "chapterId"> | undefined,
): PausedReview {
  // The default applies only when the answer names no stage, as a research suspension may do.
  const { pausedStage: stage = "draft", researchSuspension, draftContent, briefContent } = answer;
  const { revisionGuard, reviewSummary, lintReport } = answer;
  // Only the final stage can be accepted. "final" gives accept, redo and abort, and "draft" gives
  // continue, redo and abort; a research suspension at either leaves just redo and abort.
  const onwards: ReviewAction = stage === "final" ? "accept" : "continue";
  return {
    type: "chapter_review",
    stage,
    resumeOptions: researchSuspension ? ["redo", "abort"] : [onwards, "redo", "abort"],
    ...(answer.chainId && { chainId: answer.chainId }),
    ...(paused?.chapterId && { chapterId: paused.chapterId }),
    ...(answer.draftTitle && { draftTitle: answer.draftTitle }),
    ...(draftContent !== undefined && { draftContent }),
    ...(briefContent !== undefined && { briefContent }),
    ...(researchSuspension && { researchSuspension }),
    ...(stage === "revision-guard" && revisionGuard && { revisionGuard }),
    ...(stage === "final" && reviewSummary && { reviewSummary }),
    ...(stage === "final" && lintReport !== undefined && { lintReport }),
  };
}

/**
 * Two run ids travel here: the envelope carries the caller's, which runOutcome fills with the
 * conversation id, and the data inside keeps the one from the acceptance. An empty list of story
 * decisions is left out.
 */
export function chapterCandidateEnvelope(runId: string, accept: ChapterAcceptance): FieldPatchSet {
  const { chapterId, candidate, storyDecisions } = accept;
  const data = { chapterId, runId: accept.runId, candidate, ...(storyDecisions?.length && { storyDecisions }) };
  return {
    runId,
    createdAt: new Date().toISOString(),
    patches: [{ field: "chapter_candidate", action: "set", data, fieldVersion: 1, generatedBy: "write_chapter" }],
  };
}

export function runOutcome(review: AnsweredReview): RunOutcome {
  const { sessionId, answer } = review;
  const { chapter_accept: accept, chapterPersisted, storySyncReview, errors, status } = answer;
  const patches: FieldPatchSet[] = [];
  // A chapter that is already persisted gets no candidate patch, as there is nothing left to
  // decide about it.
  if (accept && !chapterPersisted) patches.push(chapterCandidateEnvelope(sessionId, accept));
  if (storySyncReview?.patches.length) {
    patches.push({ runId: sessionId, createdAt: new Date().toISOString(), patches: storySyncReview.patches });
  }
  const toasts = [chapterToast(review), storySyncToast(review)].filter((toast) => toast !== undefined);
  // Comes on top of the other toasts. When resume-run.ts calls this, an error gets this far only
  // after an abort or with a persisted chapter.
  if (status === "error" && errors?.length) toasts.push(resumeFailed(errors.join("; "), review.locale));
  return { patches, toasts };
}

export const resumeFailed = (reason: string, locale: string): OutcomeToast => ({
  message: translate(locale, "agent.chainResumeFailed", { reason }),
  level: "error",
});

/**
 * The first case that fits wins. An accept that brought a chapter is told in its own words, before
 * the route decision is looked at.
 */
function chapterToast({ action, answer, locale }: AnsweredReview): OutcomeToast | undefined {
  const { chapter_accept: accept, chapterPersisted, draftTitle, errors = [], status } = answer;
  const decision = answer.routeDecision?.decision;
  const awaitsReview = accept !== undefined && !chapterPersisted;

  if (action === "accept" && (accept || chapterPersisted)) {
    const title = draftTitle || translate(locale, "agent.reviewFinalFallback");
    return awaitsReview
      ? { message: translate(locale, "agent.reviewFinalAcceptedReview", { title }), level: "info", duration: 6000 }
      : { message: translate(locale, "agent.reviewFinalAccepted", { title }), level: "success", duration: 6000 };
  }

  if (awaitsReview) {
    // A redo that returns an unstored chapter with "escalate_user" says "agent.chapterToDecide";
    // with any other decision, or none, it says "agent.chapterToReview".
    const next = decision === "escalate_user" ? "agent.chapterToDecide" : "agent.chapterToReview";
    return { message: chapterWritten(answer, next, locale), level: "info" };
  }
  if (chapterPersisted) return { message: chapterWritten(answer, "agent.chapterStored", locale), level: "success" };
  // The run finished and its verdict would have led to a chapter, yet none came back, so the
  // errors are given as the reason.
  if (status === "completed" && (decision === "accept_as_truth" || decision === "escalate_user")) {
    return { message: translate(locale, "agent.chapterNotKept", { reason: errors.join("; ") }), level: "error" };
  }
  // An accept must not end in silence, so it gets a warning. A continue, redo or abort without a
  // chapter gets no chapter toast.
  if (action !== "accept") return undefined;
  return { message: translate(locale, "agent.reviewAcceptNoOutcome"), level: "warning", duration: 7000 };
}

/**
 * Built from the inside out: a title "Dawn" with 2100 words goes through chapterTitled, then
 * chapterOfLength with n = 2100, then chapterWritten. A count of 0 or none skips the middle step.
 */
function chapterWritten(answer: ResumedChapterRun, next: string, locale: string): string {
  const { draftTitle, draftWordCount } = answer;
  const t = (key: string, values?: TextValues) => translate(locale, key, values);
  const chapter = draftTitle ? t("agent.chapterTitled", { title: draftTitle }) : t("agent.reviewFinalFallback");
  return t("agent.chapterWritten", {
    chapter: draftWordCount ? t("agent.chapterOfLength", { chapter, n: draftWordCount }) : chapter,
    next: t(next),
  });
}

/**
 * Changes that wait for review come before those already stored; if an answer has both, only the
 * waiting ones are told. Empty lists count as none.
 */
function storySyncToast({ answer, locale }: AnsweredReview): OutcomeToast | undefined {
  const { storySyncReview, storySyncLanded } = answer;
  const t: Lookup = (key, values) => translate(locale, key, values);
  if (storySyncReview?.patches.length) {
    const { note, patches } = storySyncReview;
    const values = { note: toldText(note, t) ?? note, n: patches.length };
    return { message: t("agent.storySyncToReview", values), level: "info" };
  }
  if (!storySyncLanded?.fields.length) return undefined;
  const { note, fields } = storySyncLanded;
  const named = fields.map((field) => t(`creative.tabs.${field}`));
  const values = { note: toldText(note, t) ?? note, fields: named.join(t("common.listSeparator")) };
  return { message: t("agent.storySyncStored", values), level: "success" };
}
