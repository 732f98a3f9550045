/*
 * Draws one run from the store under a meta bar that stays in place across phases. Beneath it
 * stands either the review or the timeline with its outcome and the waiting chapters. Both are
 * keyed by session, so switching to another run mounts them afresh instead of carrying local state
 * over.
 */
import type { Lookup } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import { chapterOfRun, chapterTitle, draftTitleOfRun } from "./observed-run";
import { ChainOutcome } from "./outcome/chain-outcome";
import { ReviewPhaseView } from "./review/review-phase";
import { shownStatus } from "./run-chips";
import { modelChipView } from "./timeline/model-chip";
import { ChainRunMetaBar } from "./timeline/run-meta-bar";
import { ChainTimelineFeed } from "./timeline/timeline-feed";
import { useWaitingSessions } from "./use-waiting-chapters";
import { WaitingChapters } from "./waiting-chapters";
import styles from "./writing-page.module.css";

interface ObservedRunProps {
  sessionId: string;
  isWaiting: boolean;
  isInReview: boolean;
  t: Lookup;
}

export function ObservedRun({ sessionId, isWaiting, isInReview, t }: ObservedRunProps) {
  const run = useAppStore((state) => state.chainRunBySession[sessionId]);
  const timeline = useAppStore((state) => state.chainTimelineBySession[sessionId]);
  const modelConfig = useAppStore((state) => state.modelConfig);
  // These sessions feed both the list under the outcome and the status in the bar: a completed run
  // that is among them is shown as "paused".
  const waiting = useWaitingSessions(useAppStore((state) => state.currentProject?.path));
  const chapter = useAppStore((state) => chapterOfRun(state, sessionId));
  const draftTitle = useAppStore((state) => draftTitleOfRun(state, sessionId));
  // The chapter's own title wins. The draft title serves until the run has a chapter.
  const title = chapter ? chapterTitle(chapter, t) : draftTitle;
  const isDecided = useAppStore((state) => state.reviewResumingBySession[sessionId] === true);
  // Stands after all the hooks, because React needs the same hooks to run in the same order on
  // every render, whether or not the run exists.
  if (!run) return null;
  // Taken without subscribing, since these are only called from click handlers and need not cause
  // a render.
  const { setWritingPhase, stopDecidedRun } = useAppStore.getState();
  const review = { label: t("writing.run.enterReview"), isPrimary: true, onClick: () => setWritingPhase("review") };
  const stop = { label: t("agent.stop"), onClick: () => void stopDecidedRun(sessionId) };
  // The bar offers at most one action. In review there is none; otherwise waiting comes before
  // decided, so a run that is both offers the way into review and not the stop.
  return (
    <>
      <ChainRunMetaBar
        run={{ ...run, status: shownStatus(run, waiting) }}
        timeline={timeline}
        chapterTitle={title}
        modelChip={modelChipView(run, modelConfig)}
        action={isInReview ? undefined : isWaiting ? review : isDecided ? stop : undefined}
      />
      {isInReview ? (
        <ReviewPhaseView key={sessionId} sessionId={sessionId} run={run} timeline={timeline} chapterTitle={title} />
      ) : (
        <div key={sessionId} className={styles.run}>
          <ChainTimelineFeed timeline={timeline} run={run} />
          <ChainOutcome sessionId={sessionId} run={run} timeline={timeline}>
            <WaitingChapters sessionIds={waiting} t={t} />
          </ChainOutcome>
        </div>
      )}
    </>
  );
}
