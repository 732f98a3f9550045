/*
 * Frames a run that waits for the author: a header, the card for the kind of pause, and a drawer
 * with the run's timeline. The kind is resolved from store state and a clock, and it picks the
 * card: the final draft fills the body, other cards sit in a scrolling area. While a pause is
 * still pending, a timer looks at the clock again, so the view moves on even if nothing arrives.
 */
import { useEffect, useId, useState } from "react";
import type { ChainRunState, ChainTimeline } from "../../agent-panel/records";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { IconButton } from "../../kit/icon-button";
import { Signs } from "../../kit/signs";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { waitsForReview } from "../../store/chapter-review/waits-for-review";
import { useAppStore } from "../../store/use-app-store";
import { ChainTimelineFeed } from "../timeline/timeline-feed";
import { ChapterReviewPanel } from "./chapter-review";
import { EscalateAdjudicationCard } from "./escalation";
import { FinalReviewCard } from "./final-review";
import { lapsText } from "./laps-text";
import { PENDING_PAUSE_WINDOW_MS, type ReviewPauseKind, resolveReviewPauseKind } from "./pause-kind";
import styles from "./review-phase.module.css";

interface ReviewPhaseViewProps {
  sessionId: string;
  run: ChainRunState;
  timeline: ChainTimeline | undefined;
  chapterTitle: string | undefined;
}

/** A run that waits for the author, with the card that suits its pause. */
export function ReviewPhaseView({ sessionId, run, timeline, chapterTitle }: ReviewPhaseViewProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const kind = usePauseKind(sessionId, run.updatedAt);
  // Undefined when there is no record or it has no summary; the lap count is then left out of the
  // header.
  const summary = useAppStore((state) => state.pausedReviewBySession[sessionId]?.reviewSummary);
  const [isDrawerOpen, setDrawerOpen] = useState(false);
  // Ties the toggle button to the drawer for assistive technology, with an id that stays unique if
  // several views are mounted.
  const drawerId = useId();
  // The run does not wait for the author, so there is nothing to frame.
  if (!kind) return null;

  // The kind is part of the translation key, so a new kind needs a text of its own under
  // pauseKind.
  const label = t(`writing.review.pauseKind.${kind}`);
  return (
    <section className={styles.review} aria-label={label} data-kind={kind}>
      <header>
        <Badge tone="author">{label}</Badge>
        <div className={styles.title}>
          <h1>{chapterTitle ?? t("writing.run.fallbackTitle")}</h1>
          {kind === "final" && summary && <span>{lapsText(summary, t)}</span>}
        </div>
        <Button
          small
          quiet
          aria-expanded={isDrawerOpen}
          aria-controls={drawerId}
          onClick={() => setDrawerOpen(!isDrawerOpen)}
        >
          <Signs>{t("writing.review.tlToggle")}</Signs>
        </Button>
        <IconButton
          icon="collapse_content"
          label={t("writing.review.collapse")}
          onClick={() => useAppStore.getState().setWritingPhase("run")}
        />
      </header>
      <div className={styles.body}>
        {kind === "final" ? (
          <FinalReviewCard sessionId={sessionId} chapterTitle={chapterTitle ?? null} />
        ) : (
          <div className={styles.scroll}>
            <PauseCard kind={kind} sessionId={sessionId} t={t} />
          </div>
        )}
        {isDrawerOpen && (
          <aside id={drawerId} className={styles.drawer} aria-label={t("writing.review.drawerTitle")}>
            <h2>{t("writing.review.drawerTitle")}</h2>
            <div>
              <ChainTimelineFeed timeline={timeline} run={run} />
            </div>
          </aside>
        )}
      </div>
    </section>
  );
}

interface PauseCardProps {
  /**
   * The final draft is handled by the caller, outside the scrolling area, and the type keeps it
   * from being passed here.
   */
  kind: Exclude<ReviewPauseKind, "final">;
  sessionId: string;
  t: Lookup;
}

function PauseCard({ kind, sessionId, t }: PauseCardProps) {
  if (kind === "escalate") return <EscalateAdjudicationCard sessionId={sessionId} />;
  if (kind === "stub") return <StubCard sessionId={sessionId} t={t} />;
  // Suspension, brief, guard and draft all go to the same panel. What is left below is the pending
  // notice, which offers no buttons because there is nothing to decide yet.
  if (kind !== "pending") return <ChapterReviewPanel sessionId={sessionId} />;
  return (
    <div className={styles.notice} role="status">
      <h2>{t("writing.review.pauseKind.pending")}</h2>
      <p>{t("writing.review.pending.body")}</p>
    </div>
  );
}

/** A pause without anything to look at: the run can only go on or end. */
function StubCard({ sessionId, t }: { sessionId: string; t: Lookup }) {
  // Compared with true so that a session without an entry counts as not resuming.
  const isResuming = useAppStore((state) => state.reviewResumingBySession[sessionId] === true);
  const { reviewContinue, reviewAbort } = useAppStore.getState();
  return (
    <div className={styles.notice}>
      <h2>{t("writing.review.stub.title")}</h2>
      <p>{t("writing.review.stub.body")}</p>
      {isResuming && <p role="status">{t("agent.reviewResuming")}</p>}
      <footer>
        <Button primary disabled={isResuming} onClick={() => void reviewContinue(sessionId)}>
          {t("writing.review.stub.resume")}
        </Button>
        <Button quiet danger disabled={isResuming} onClick={() => void reviewAbort(sessionId)}>
          {t("writing.review.stub.abort")}
        </Button>
      </footer>
    </div>
  );
}

/** Looks at the clock once more when the time for the missing review has run out. */
function usePauseKind(sessionId: string, updatedAt: number): ReviewPauseKind | null {
  // Held in state, with Date.now passed as the initialiser so that it is called once on mount.
  // Later only the timer below moves it.
  const [now, setNow] = useState(Date.now);
  const paused = useAppStore((state) => waitsForReview(state, sessionId));
  const pausedReview = useAppStore((state) => state.pausedReviewBySession[sessionId]);
  const escalateFindings = useAppStore((state) => state.escalateFindingsBySession[sessionId]);
  const kind = resolveReviewPauseKind({ paused, pausedReview, escalateFindings, pausedUpdatedAt: updatedAt, now });
  // The effect depends on this flag and not on the clock, so it stops as soon as a review or
  // findings arrive.
  const isPending = kind === "pending";
  useEffect(() => {
    if (!isPending) return;
    // Aims 50 ms past the end of the window, so the next look falls clearly outside it. For a run
    // updated at 1000 and a clock at 4000 this gives 5050: the timer fires around 9050, when 8050
    // ms have passed and the kind becomes "stub".
    const rest = updatedAt + PENDING_PAUSE_WINDOW_MS - Date.now() + 50;
    // The window may already be over by the real clock while the stored time is older. The rest is
    // then negative, and the lower bound still gives a short wait.
    const timer = setTimeout(() => setNow(Date.now()), Math.max(50, rest));
    // Clears the timer on unmount and before the effect runs again, so no more than one is
    // waiting.
    return () => clearTimeout(timer);
  }, [isPending, updatedAt]);
  return kind;
}
