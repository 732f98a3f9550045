import { lazy, Suspense, useEffect } from "react";
import { EmptyState } from "../kit/empty-state";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { PageSkeleton } from "../shell/page-skeleton";
import { waitsForReview } from "../store/chapter-review/waits-for-review";
import { useAppStore } from "../store/use-app-store";
import { ChainSessionBar } from "./chain-session-bar";
import { ChapterList } from "./chapter-list";
import { chapterOfRun, resolveObservedChainSession } from "./observed-run";
import { useReviewPhase } from "./use-review-phase";
import { useWaitingChapters, useWaitingSessions } from "./use-waiting-chapters";
import styles from "./writing-page.module.css";

// The chapters stand there before it is known whether any of them is being written.
const ObservedRun = lazy(async () => ({ default: (await import("./run-view")).ObservedRun }));
const WaitingChapters = lazy(async () => ({ default: (await import("./waiting-chapters")).WaitingChapters }));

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
        <Suspense fallback={<PageSkeleton />}>
          {observedId === null ? (
            <NoRun projectPath={projectPath} t={t} />
          ) : (
            <ObservedRun sessionId={observedId} isWaiting={isWaiting} isInReview={isInReview} t={t} />
          )}
        </Suspense>
      </div>
    </div>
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
