/*
 * Shows the finished draft of a paused chapter in an editor and turns the author's decision into
 * store calls. The outer card reads the paused record and gives the inner view a new key when that
 * record changes, so its local state starts over. Typed text goes to the store, and comparing it
 * with the draft decides the status line, the accept label and what accepting sends. Flags in the
 * inner view open the redo panel, the passage wish and the abandon dialog, while selection, wish
 * and compiled intent are read from the store by session.
 */
import { type ReactNode, useMemo, useState } from "react";
import type { PausedReview } from "../../agent-panel/records";
import { Button } from "../../kit/button";
import { Dialog, DialogText } from "../../kit/dialog";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { RichTextEditor } from "../../rich-text/rich-text-editor";
import { formatCount } from "../../shell/format-count";
import { useAppStore } from "../../store/use-app-store";
import { useLatestFlush } from "../../store/use-latest-flush";
import { chapterOfRun, isWritten } from "../observed-run";
import { countChars } from "../timeline/run-times";
import type { FinalReviewCardProps } from "./card-props";
import { countEditRegions } from "./edit-regions";
import styles from "./final-review.module.css";
import { PassageWish } from "./passage-wish";
import { RedoPanel } from "./redo-panel";
import { RevisionIntentConfirmCard } from "./revision-intent-card";
import { SelfReviewSummary } from "./self-review-summary";
import { useEscape } from "./use-escape";
import { compileWish, useReviewState } from "./use-review-state";

/** The finished draft, for the author to correct, accept, send back or give up. */
export function FinalReviewCard({ sessionId, chapterTitle }: FinalReviewCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const review = useAppStore((state) => state.pausedReviewBySession[sessionId]);
  // The first render stores the record it finds, so the number stays 0 until another record
  // arrives. Setting state during render makes React render this component again before the
  // children, so the inner view never mounts under the old number. With a second record the key
  // goes from 0 to 1.
  const [shown, setShown] = useState({ review, number: 0 });
  // A new pause is a new record, also where its draft reads the same: everything begins anew with it.
  if (shown.review !== review) setShown({ review, number: shown.number + 1 });
  // Hooks must run in the same order on each render, so this return comes after them. No record,
  // or one at another stage, shows nothing.
  if (review?.stage !== "final") return null;
  const title = chapterTitle ?? t("writing.run.fallbackTitle");
  return <FinalReview key={shown.number} sessionId={sessionId} review={review} chapterTitle={title} t={t} />;
}

interface FinalReviewProps {
  sessionId: string;
  review: PausedReview;
  chapterTitle: string;
  t: Lookup;
}

type Overlay = "refine" | "redo" | "abandon";
/**
 * Also the value that closing returns to, so it must never be changed in place.
 */
const NO_OVERLAYS: Record<Overlay, boolean> = { refine: false, redo: false, abandon: false };

function FinalReview({ sessionId, review, chapterTitle, t }: FinalReviewProps) {
  const { isResuming, inFlight } = useReviewState(sessionId);
  const draft = review.draftContent ?? "";
  const edited = useAppStore((state) => state.reviewedTextBySession[sessionId]);
  // Fixed for as long as this view is mounted. Stored edits win over the draft, so an author who
  // leaves the page and returns finds the corrected text, and the editor is not handed its own
  // output back on each keystroke.
  const [firstText] = useState(edited ?? draft);
  const replacesText = useAppStore((state) => isWritten(chapterOfRun(state, sessionId)));
  const [overlays, setOverlays] = useState(NO_OVERLAYS);
  // Merges one flag into the latest state, so opening one overlay leaves the others as they are.
  const show = (overlay: Overlay, isOpen: boolean) => setOverlays((open) => ({ ...open, [overlay]: isOpen }));
  // Shuts the overlays and nothing more: redo notes and the passage wish stay in the store and are
  // there again when a panel is reopened.
  const closeAll = () => setOverlays(NO_OVERLAYS);
  useEscape(overlays.refine || overlays.redo, closeAll);

  // An empty string counts as an edit here, because only a missing entry falls back to the draft.
  // That is how a cleared editor is told from an untouched one.
  const text = edited ?? draft;
  // Compared by content: a word typed and taken out again leaves the draft unchanged, and
  // accepting then sends undefined. With draft "a" and text "ab", accepting sends "ab".
  const isDirty = text !== draft;
  // Blocks accepting once the author has removed everything but whitespace. A draft that came
  // empty and was not touched is not dirty, so it can still be accepted.
  const isEmptied = isDirty && !text.trim();
  const regions = useMemo(() => countEditRegions(draft, text), [draft, text]);
  const { reviewAcceptFinal, reviewAbort, setReviewSelection, setReviewedText, keepReviewedText } =
    useAppStore.getState();
  // The held value is a bare mark. The text itself is already in the store, so the callback needs
  // only the session.
  const correction = useLatestFlush<true>(() => void keepReviewedText(sessionId));

  return (
    <section className={styles.final} aria-label={t("writing.review.final.title")}>
      <SelfReviewSummary review={review} t={t} />
      <div className={styles.manuscript}>
        <header>
          <h2>{chapterTitle}</h2>
          <p>{t("writing.review.final.docSub")}</p>
          {replacesText && <p>{t("writing.review.final.replaces")}</p>}
        </header>
        <RichTextEditor
          flush
          label={chapterTitle}
          content={firstText}
          format="markdown"
          // Accepting takes as long as the whole extraction: what was typed meanwhile would be lost.
          editable={!isResuming}
          onChange={(changed) => {
            // The store gets the text before the mark is held, so a flush finds the newest words
            // there.
            setReviewedText(sessionId, changed);
            correction.hold(true);
          }}
          onSelectionChange={(selection) => setReviewSelection(sessionId, selection ?? null)}
        />
        <div className={styles.overlays}>
          <PassageOverlays
            sessionId={sessionId}
            text={text}
            isOpen={overlays.refine}
            onOpenChange={(isOpen) => show("refine", isOpen)}
            t={t}
          />
          <RedoPanel
            sessionId={sessionId}
            isOpen={overlays.redo}
            onClose={() => show("redo", false)}
            inFlight={inFlight}
            t={t}
          />
        </div>
      </div>
      <Dialog
        role="alertdialog"
        open={overlays.abandon}
        onClose={closeAll}
        title={t("writing.review.final.abandonTitle")}
        footer={
          <>
            <Button disabled={inFlight} onClick={() => show("abandon", false)}>
              {t("agent.cancel")}
            </Button>
            <Button
              primary
              danger
              disabled={inFlight}
              onClick={() => {
                // Closes the dialog first, without waiting for the abort to finish.
                show("abandon", false);
                void reviewAbort(sessionId);
              }}
            >
              {t("writing.review.final.abandonConfirm")}
            </Button>
          </>
        }
      >
        <DialogText>{t("writing.review.final.abandonBody")}</DialogText>
      </Dialog>
      <footer>
        <p role="status">
          {isResuming && <span>{t("agent.reviewResuming")}</span>}
          <span>{t("agent.reviewWordCount", { count: formatCount(countChars(text)) })}</span>
          {isEmptied ? (
            <span data-invalid>{t("writing.review.final.invalidEdit")}</span>
          ) : (
            isDirty && <span>{t("writing.review.final.dirty")}</span>
          )}
        </p>
        <div className={styles.decisions}>
          <Button disabled={inFlight} onClick={() => show("redo", true)}>
            {t("writing.review.final.redo")}
          </Button>
          <Button quiet danger disabled={inFlight} onClick={() => show("abandon", true)}>
            {t("writing.review.final.abort")}
          </Button>
          <Button
            primary
            disabled={inFlight || isEmptied}
            onClick={() => void reviewAcceptFinal(isDirty ? text : undefined, sessionId)}
          >
            {isDirty && !isEmptied
              ? t("writing.review.final.acceptWithEdits", { n: regions })
              : t("writing.review.final.accept")}
          </Button>
        </div>
      </footer>
    </section>
  );
}

interface PassageOverlaysProps {
  sessionId: string;
  /** The draft as the author sees it. */
  text: string;
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
  t: Lookup;
}

/** From a selected passage to the intent that rewrites it. */
function PassageOverlays({ sessionId, text, isOpen, onOpenChange, t }: PassageOverlaysProps): ReactNode {
  const { selection, instruction, compiledIntent, compileError, isCompiling, inFlight } = useReviewState(sessionId);
  const { setReviewSelection, setPassageWish, confirmRedoWithIntent, clearCompiledIntent } = useAppStore.getState();
  // Gives the wish up: the panel shuts and its words are cleared, but the selected passage stays
  // selected.
  const leave = () => {
    onOpenChange(false);
    setPassageWish(sessionId, "");
  };
  // A compiled intent takes the place of both toolbar and wish panel, whether or not the panel is
  // open. One that arrives after Escape is therefore still shown for a decision.
  if (compiledIntent) {
    return (
      <RevisionIntentConfirmCard
        compiledIntent={compiledIntent}
        inFlight={inFlight}
        onConfirm={(intent) => {
          // Shut before confirming, so the wish panel does not come back once the intent is gone.
          // Unlike cancelling, this leaves the wish in the store.
          onOpenChange(false);
          void confirmRedoWithIntent(intent, sessionId);
        }}
        onCancel={() => {
          // Clearing the intent alone would bring the wish panel back, as its flag is still set;
          // leaving shuts that too.
          clearCompiledIntent(sessionId);
          leave();
        }}
      />
    );
  }
  // The toolbar needs selected text, the panel only its flag. If the selection goes while the
  // panel is open, the panel stays and shows an empty passage.
  return (
    <>
      {selection?.text && (
        <div className={styles.selection} role="toolbar" aria-label={t("writing.review.final.selectionBar")}>
          <Button small quiet disabled={inFlight} onClick={() => onOpenChange(true)}>
            {t("writing.review.final.selectionRefine")}
          </Button>
          <Button
            small
            quiet
            disabled={inFlight}
            onClick={() => {
              // Drops the selection together with the panel, which would otherwise stay open with
              // no passage to refine.
              setReviewSelection(sessionId, null);
              onOpenChange(false);
            }}
          >
            {t("agent.clearSelection")}
          </Button>
        </div>
      )}
      {isOpen && (
        <div className={styles.overlay}>
          <PassageWish
            takesKeys
            title={t("writing.review.final.intentCardTitle")}
            hint={t("writing.review.final.escHint")}
            passage={selection?.text ?? ""}
            instruction={instruction}
            onInstructionChange={(wish) => setPassageWish(sessionId, wish)}
            placeholder={t("writing.review.final.intentPlaceholder")}
            disabled={inFlight}
          >
            {compileError !== undefined && (
              <p className={styles.error} role="alert">
                {t("agent.intentCompileFailed", { error: compileError })}
              </p>
            )}
            <footer>
              <Button disabled={inFlight} onClick={leave}>
                {t("agent.cancel")}
              </Button>
              <Button
                disabled={inFlight || !instruction.trim()}
                onClick={() => compileWish(sessionId, { instruction, draftText: text })}
              >
                {t(isCompiling ? "agent.intentCompiling" : "writing.review.final.compileIntent")}
              </Button>
            </footer>
          </PassageWish>
        </div>
      )}
    </>
  );
}
