/*
 * Offers the buttons that answer a pause, in one set for ordinary pauses and another for the
 * guard. The ordinary set is worked out from the record's resume options, its stage and whether
 * research is suspended; notes for a redo live in the store by session. Both sets lock while a
 * request is in flight.
 */
import type { PausedReview, ReviewAction } from "../../agent-panel/records";
import { Button } from "../../kit/button";
import { TextArea } from "../../kit/text-area";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import card from "./review-card.module.css";
import { useReviewState } from "./use-review-state";

/**
 * Stands in when a record brings an empty list of options. A list with entries is taken as it is,
 * so one holding only "abort" leaves a single button.
 */
const USUAL_OPTIONS: readonly ReviewAction[] = ["continue", "redo", "abort"];

interface PauseDecisionsProps {
  sessionId: string;
  review: PausedReview;
  t: Lookup;
}

/** Go on, once more with the author's notes, or give the chapter up. */
export function PauseDecisions({ sessionId, review, t }: PauseDecisionsProps) {
  const { inFlight, compiledIntent } = useReviewState(sessionId);
  const feedback = useAppStore((state) => state.redoNotesBySession[sessionId] ?? "");
  const { reviewContinue, reviewRedo, reviewAbort, setRedoNotes } = useAppStore.getState();
  const { stage } = review;
  // Only the presence of the field counts; an empty object suspends as well.
  const isSuspended = review.researchSuspension !== undefined;
  const options = review.resumeOptions.length > 0 ? review.resumeOptions : USUAL_OPTIONS;
  // This gates the redo button as well as the text area. At any other stage, say "verdict" without
  // a suspension, the author gets no redo even if the options list it.
  const takesFeedback = isSuspended || stage === "draft" || stage === "brief";
  /** Without a word from the author the run would only guess again. */
  const lacksFeedback = (isSuspended || stage === "brief") && !feedback.trim();
  // A suspended run cannot simply go on, whatever its options say. With the usual options, redo
  // then becomes the primary button unless a compiled intent waits, and it stays disabled while
  // the notes are blank.
  const canContinue = options.includes("continue") && !isSuspended;

  // The suspension is tested first, so a suspended brief asks for what the suspension needs. The
  // key serves as both placeholder and accessible name.
  const placeholder = isSuspended
    ? "agent.suspensionRedoPlaceholder"
    : stage === "brief"
      ? "agent.briefRedoPlaceholder"
      : "agent.reviewRedoFeedback";

  return (
    <>
      {takesFeedback && (
        <TextArea
          rows={3}
          aria-label={t(placeholder)}
          value={feedback}
          onValueChange={(notes) => setRedoNotes(sessionId, notes)}
          placeholder={t(placeholder)}
          disabled={inFlight}
        />
      )}
      {lacksFeedback && <p className={card.missing}>{t("agent.reviewRedoRequired")}</p>}
      <footer>
        {canContinue && (
          <Button primary={!compiledIntent} disabled={inFlight} onClick={() => void reviewContinue(sessionId)}>
            {t("agent.reviewContinue")}
          </Button>
        )}
        {options.includes("redo") && takesFeedback && (
          <Button
            primary={!canContinue && !compiledIntent}
            disabled={inFlight || lacksFeedback}
            onClick={() => void reviewRedo(feedback.trim() || undefined, sessionId)}
          >
            {t(!isSuspended && stage === "brief" ? "agent.briefRedo" : "agent.reviewRedo")}
          </Button>
        )}
        {options.includes("abort") && (
          <Button quiet danger disabled={inFlight} onClick={() => void reviewAbort(sessionId)}>
            {t("agent.reviewAbort")}
          </Button>
        )}
      </footer>
    </>
  );
}

interface GuardDecisionsProps {
  sessionId: string;
  /** The author looks at the draft again, for another instruction. */
  isRewording: boolean;
  /**
   * Calls no store action: rewording is the parent's state, which comes back as the button's
   * pressed look.
   */
  onReword: () => void;
  t: Lookup;
}

/** Take the revision all the same, word it anew, or leave the passage as it was. */
export function GuardDecisions({ sessionId, isRewording, onReword, t }: GuardDecisionsProps) {
  const { inFlight } = useReviewState(sessionId);
  // Cancel goes through reviewContinue, so it lets the run go on; only the last button gives the
  // run up.
  const { forceAcceptGuard, reviewContinue, reviewAbort } = useAppStore.getState();
  return (
    <footer>
      <Button disabled={inFlight} onClick={() => void forceAcceptGuard(sessionId)}>
        {t("agent.guardForceAccept")}
      </Button>
      <Tooltip label={t("agent.guardReviseHint")} placement="top">
        <Button aria-pressed={isRewording} disabled={inFlight} onClick={onReword}>
          {t("agent.guardReviseInstruction")}
        </Button>
      </Tooltip>
      <Button disabled={inFlight} onClick={() => void reviewContinue(sessionId)}>
        {t("agent.cancel")}
      </Button>
      <Button quiet danger disabled={inFlight} onClick={() => void reviewAbort(sessionId)}>
        {t("agent.reviewAbort")}
      </Button>
    </footer>
  );
}
