import { useEffect } from "react";
import { EmptyState } from "../kit/empty-state";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { waitsForReview } from "../store/chapter-review/waits-for-review";
import { useAppStore } from "../store/use-app-store";
import { ChainSessionBar } from "./chain-session-bar";
import { ChapterList } from "./chapter-list";
import { chapterOfRun, chapterTitle, draftTitleOfRun, resolveObservedChainSession } from "./observed-run";
import { ChainOutcome } from "./outcome/chain-outcome";
import { ReviewPhaseView } from "./review/review-phase";
import { shownStatus } from "./run-chips";
import { modelChipView } from "./timeline/model-chip";
import { ChainRunMetaBar } from "./timeline/run-meta-bar";
import { ChainTimelineFeed } from "./timeline/timeline-feed";
import { useReviewPhase } from "./use-review-phase";
import { useWaitingChapters, useWaitingSessions, WaitingChapters } from "./waiting-chapters";
import styles from "./writing-page.module.css";

/** Where chapters are seen being written, and where the author decides on them. */
export function WritingPage() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const projectPath = useAppStore((state) => state.currentProject?.path);
  if (!projectPath) return <EmptyState title={t("writing.noProject.title")} text={t("writing.noProject.body")} />;
  return <ProjectWriting key={projectPath} projectPath={projectPath} t={t} />;
}

/** A run that writes changes the store four times a second: this part hears only of what it decides by. */
function ProjectWriting({ projectPath, t }: { projectPath: string; t: Lookup }) {
  const observedId = useAppStore((state) => resolveObservedChainSession({ ...state, projectPath }));
  const isWaiting = useAppStore((state) => observedId !== null && waitsForReview(state, observedId));
  const ofRun = useAppStore((state) => (observedId === null ? undefined : chapterOfRun(state, observedId)?.id));
  const waiting = useWaitingChapters(projectPath, isWaiting ? ofRun : null);
  const isInReview = useReviewPhase(observedId, isWaiting);
  const chapters = useAppStore((state) => state.novelChapters);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they say when the answer may be another
  useEffect(() => void useAppStore.getState().loadChapterDerivationStatus(), [projectPath, chapters]);

  return (
    <div className={styles.writing}>
      <ChapterList waiting={waiting} t={t} />
      <div className={styles.main} data-phase={isInReview ? "review" : "run"}>
        <ChainSessionBar observedChainId={observedId} />
        {observedId === null ? (
          <NoRun projectPath={projectPath} t={t} />
        ) : (
          <ObservedRun sessionId={observedId} isWaiting={isWaiting} isInReview={isInReview} t={t} />
        )}
      </div>
    </div>
  );
}

interface ObservedRunProps {
  sessionId: string;
  isWaiting: boolean;
  isInReview: boolean;
  t: Lookup;
}

function ObservedRun({ sessionId, isWaiting, isInReview, t }: ObservedRunProps) {
  const run = useAppStore((state) => state.chainRunBySession[sessionId]);
  const timeline = useAppStore((state) => state.chainTimelineBySession[sessionId]);
  const modelConfig = useAppStore((state) => state.modelConfig);
  const waiting = useWaitingSessions(useAppStore((state) => state.currentProject?.path));
  const chapter = useAppStore((state) => chapterOfRun(state, sessionId));
  const draftTitle = useAppStore((state) => draftTitleOfRun(state, sessionId));
  const title = chapter ? chapterTitle(chapter, t) : draftTitle;
  if (!run) return null;
  const openReview = () => useAppStore.getState().setWritingPhase("review");
  return (
    <>
      <ChainRunMetaBar
        run={{ ...run, status: shownStatus(run, waiting) }}
        timeline={timeline}
        chapterTitle={title}
        modelChip={modelChipView(run, modelConfig)}
        enterReview={
          isWaiting && !isInReview ? { label: t("writing.run.enterReview"), onClick: openReview } : undefined
        }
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

/** Chapters outlive their run: those written before the last start wait here too. */
function NoRun({ projectPath, t }: { projectPath: string; t: Lookup }) {
  const waiting = useWaitingSessions(projectPath);
  if (waiting.length === 0) return <EmptyState title={t("writing.empty.title")} text={t("writing.empty.body")} />;
  return (
    <div className={styles.run}>
      <WaitingChapters sessionIds={waiting} areOpen t={t} />
    </div>
  );
}
