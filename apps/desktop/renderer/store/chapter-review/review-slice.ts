import type { RevisionIntent } from "@tessary/shared-contracts";
import type { EscalateFindingsEntry } from "../../agent-panel/escalate-findings";
import { getSessionProject } from "../../agent-panel/events/session-memory";
import type { PausedReview } from "../../agent-panel/records";
import type { CreateSlice } from "../create-slice";
import { filterKeyed, withEntry, withoutKey } from "../keyed-records";
import { registerProjectReset } from "../project-reset";
import { createCompileIntent } from "./compile-intent";
import { createCorrectionKeeping } from "./keep-corrections";
import { createResumeRun, type ReviewDecision } from "./resume-run";

/** A passage of the draft that the author selected. */
export interface ReviewSelection {
  text: string;
  from: number;
  to: number;
}

interface ReviewMaps {
  pausedReviewBySession: Record<string, PausedReview>;
  /** The final draft as the author sees it, once they have changed it. */
  reviewedTextBySession: Record<string, string>;
  /** What the next draft is to do better: until there is one, or the chapter is decided. */
  redoNotesBySession: Record<string, string>;
  /** What the author wants of a selected passage, until it is rewritten. */
  passageWishBySession: Record<string, string>;
  reviewResumingBySession: Record<string, boolean>;
  reviewSelectionBySession: Record<string, ReviewSelection>;
  compiledIntentBySession: Record<string, RevisionIntent>;
  intentCompilingBySession: Record<string, boolean>;
  intentCompileErrorBySession: Record<string, string>;
}

/**
 * Chapter runs that wait for the author, by conversation. Where an action's conversation is left out, the one in view is
 * meant. While a decision is on its way, the next one does nothing.
 */
export interface ChapterReviewSlice extends ReviewMaps {
  setPausedReview(sessionId: string, review: PausedReview | null): void;
  clearPausedReviewFor(sessionId: string): void;
  setReviewSelection(sessionId: string, selection: ReviewSelection | null): void;
  /** Forgets everything but the pause itself. */
  clearReviewLocalStateFor(sessionId: string): void;
  reviewContinue(sessionId?: string): Promise<void>;
  reviewRedo(feedback?: string, sessionId?: string): Promise<void>;
  reviewAbort(sessionId?: string): Promise<void>;
  /** Ends what the last decision has set going. Its draft waits again, unless it was accepted. */
  stopDecidedRun(sessionId: string): Promise<void>;
  setReviewedText(sessionId: string, text: string): void;
  setRedoNotes(sessionId: string, notes: string): void;
  setPassageWish(sessionId: string, wish: string): void;
  /** What the author makes of the findings that the run could not judge. */
  setDispositions(sessionId: string, picks: EscalateFindingsEntry["picks"]): void;
  /** Stores the text that the author sees, and answers whether the disk took it. Every decision does it first. */
  keepReviewedText(sessionId: string): Promise<boolean> | undefined;
  /** `editedDraft`: the final draft as the author changed it, also when nothing is left of it. */
  reviewAcceptFinal(editedDraft?: string, sessionId?: string, feedback?: string): Promise<void>;
  confirmRedoWithIntent(revisionIntent: RevisionIntent, sessionId?: string): Promise<void>;
  /** Lets a draft pass that the revision guard stopped. */
  forceAcceptGuard(sessionId?: string): Promise<void>;
  compileIntent(
    selectedPassage: string,
    userInstruction: string,
    selectionFrom: number,
    selectionTo: number,
    draftText: string,
    chapterContext?: string,
    sessionId?: string,
  ): Promise<void>;
  clearCompiledIntent(sessionId?: string): void;
}

export const createChapterReviewSlice: CreateSlice<ChapterReviewSlice> = (set, get, desktop) => {
  const resumeRun = createResumeRun(set, get, desktop);
  const compile = createCompileIntent(set, get, desktop);
  const sessionOr = (sessionId: string | undefined) => sessionId ?? get().agentSessionId;

  registerProjectReset(() => {
    const kept = <Value>(records: Record<string, Value>) =>
      filterKeyed(records, (sessionId) => getSessionProject(sessionId) !== undefined);
    set((state) => ({
      pausedReviewBySession: kept(state.pausedReviewBySession),
      reviewedTextBySession: kept(state.reviewedTextBySession),
      redoNotesBySession: kept(state.redoNotesBySession),
      passageWishBySession: kept(state.passageWishBySession),
      reviewResumingBySession: kept(state.reviewResumingBySession),
      reviewSelectionBySession: kept(state.reviewSelectionBySession),
      compiledIntentBySession: kept(state.compiledIntentBySession),
      intentCompilingBySession: kept(state.intentCompilingBySession),
      intentCompileErrorBySession: kept(state.intentCompileErrorBySession),
    }));
  });

  async function decide(sessionId: string | undefined, decision: ReviewDecision) {
    const reviewed = sessionOr(sessionId);
    if (!reviewed) return;
    set((state) => ({
      compiledIntentBySession: withoutKey(state.compiledIntentBySession, reviewed),
      reviewSelectionBySession: withoutKey(state.reviewSelectionBySession, reviewed),
      intentCompileErrorBySession: withoutKey(state.intentCompileErrorBySession, reviewed),
    }));
    await resumeRun(reviewed, decision);
  }

  /** For decisions that carry the author's work: a second press keeps it. */
  async function decideOnce(sessionId: string | undefined, decision: ReviewDecision) {
    const reviewed = sessionOr(sessionId);
    if (reviewed && !get().reviewResumingBySession[reviewed]) await decide(reviewed, decision);
  }

  return {
    keepReviewedText: createCorrectionKeeping(get, desktop),
    pausedReviewBySession: {},
    reviewedTextBySession: {},
    redoNotesBySession: {},
    passageWishBySession: {},
    reviewResumingBySession: {},
    reviewSelectionBySession: {},
    compiledIntentBySession: {},
    intentCompilingBySession: {},
    intentCompileErrorBySession: {},

    // Corrections never reach another draft.
    setPausedReview: (sessionId, review) =>
      set((state) => ({
        pausedReviewBySession: withEntry(state.pausedReviewBySession, sessionId, review),
        reviewedTextBySession: withoutKey(state.reviewedTextBySession, sessionId),
      })),
    setReviewedText: (sessionId, text) =>
      set((state) => ({ reviewedTextBySession: { ...state.reviewedTextBySession, [sessionId]: text } })),
    setRedoNotes: (sessionId, notes) =>
      set((state) => ({ redoNotesBySession: withEntry(state.redoNotesBySession, sessionId, notes || null) })),
    setPassageWish: (sessionId, wish) =>
      set((state) => ({ passageWishBySession: withEntry(state.passageWishBySession, sessionId, wish || null) })),
    setDispositions: (sessionId, picks) =>
      set(({ escalateFindingsBySession }) => {
        const findings = escalateFindingsBySession[sessionId];
        return findings
          ? { escalateFindingsBySession: { ...escalateFindingsBySession, [sessionId]: { ...findings, picks } } }
          : {};
      }),
    clearPausedReviewFor: (sessionId) => get().setPausedReview(sessionId, null),
    setReviewSelection: (sessionId, selection) =>
      set((state) => ({ reviewSelectionBySession: withEntry(state.reviewSelectionBySession, sessionId, selection) })),
    clearReviewLocalStateFor: (sessionId) =>
      set((state) => ({
        redoNotesBySession: withoutKey(state.redoNotesBySession, sessionId),
        passageWishBySession: withoutKey(state.passageWishBySession, sessionId),
        reviewResumingBySession: withoutKey(state.reviewResumingBySession, sessionId),
        reviewSelectionBySession: withoutKey(state.reviewSelectionBySession, sessionId),
        compiledIntentBySession: withoutKey(state.compiledIntentBySession, sessionId),
        intentCompilingBySession: withoutKey(state.intentCompilingBySession, sessionId),
        intentCompileErrorBySession: withoutKey(state.intentCompileErrorBySession, sessionId),
      })),

    reviewContinue: (sessionId) => decide(sessionId, { action: "continue" }),
    reviewRedo: (feedback, sessionId) => decide(sessionId, { action: "redo", ...(feedback && { feedback }) }),
    reviewAbort: (sessionId) => decide(sessionId, { action: "abort" }),
    async stopDecidedRun(sessionId) {
      const projectPath = get().currentProject?.path;
      // The decision's own answer tells what became of it.
      if (projectPath) await desktop.resumeChapterChain({ projectPath, sessionId, action: "stop" });
    },
    reviewAcceptFinal: (editedDraft, sessionId, feedback) =>
      decideOnce(sessionId, {
        action: "accept",
        ...(feedback && { feedback }),
        ...(editedDraft !== undefined && { editedDraft }),
      }),
    confirmRedoWithIntent: (revisionIntent, sessionId) => decideOnce(sessionId, { action: "redo", revisionIntent }),
    forceAcceptGuard: (sessionId) => decideOnce(sessionId, { action: "redo", guardOverride: "force-accept" }),

    async compileIntent(
      selectedPassage,
      userInstruction,
      selectionFrom,
      selectionTo,
      draftText,
      chapterContext,
      sessionId,
    ) {
      const reviewed = sessionOr(sessionId);
      if (!reviewed) return;
      const context = chapterContext && { chapterContext };
      const selection = { selectedPassage, selectionFrom, selectionTo };
      await compile(reviewed, { ...selection, userInstruction, draftText, ...context });
    },
    clearCompiledIntent(sessionId) {
      const reviewed = sessionOr(sessionId);
      if (!reviewed) return;
      set((state) => ({
        compiledIntentBySession: withoutKey(state.compiledIntentBySession, reviewed),
        intentCompileErrorBySession: withoutKey(state.intentCompileErrorBySession, reviewed),
      }));
    },
  };
};
