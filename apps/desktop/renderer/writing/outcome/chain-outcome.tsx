/*
 * Draws the end of a chapter run below whatever waits for the author: a card for a completed or
 * aborted run, FailedOutcome for an error, and nothing more for other states. For a completed run,
 * useOutcomeRows combines the timeline entries with the store's candidates, reviews and chapters
 * into one prose row, counts and notes. The rows lead on to the chapter, the world panel or the
 * chat.
 */
import { type ReactNode, useMemo } from "react";
import { getSessionProject } from "../../agent-panel/events/session-memory";
import {
  type ChainRunState,
  type ChainTimeline,
  type ChainTimelineEntry,
  EMPTY_TIMELINE_ENTRIES,
} from "../../agent-panel/records";
import { Button } from "../../kit/button";
import { Signs } from "../../kit/signs";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { formatCount } from "../../shell/format-count";
import { useAppStore } from "../../store/use-app-store";
import { projectChapterCandidateEnvelopes } from "../chapter-candidates";
import { openWriting } from "../open-chapter";
import { nodeText } from "../timeline/node-summary";
import { formatElapsed, isWorthTelling } from "../timeline/run-times";
import { BackToChat } from "./back-to-chat";
import styles from "./chain-outcome.module.css";
import { FailedOutcome } from "./failed-outcome";
import { type OutcomeCount, type OutcomeNote, type OutcomeRows, projectOutcomeRows } from "./outcome-rows";

interface ChainOutcomeProps {
  sessionId: string;
  run: ChainRunState;
  /**
   * Undefined for a run without a recorded timeline; it then counts as one without entries.
   */
  timeline: ChainTimeline | undefined;
  /** What waits for the author, above the end of the run. */
  children: ReactNode;
}

/** How a run has ended. Nothing of its own while it goes on. */
export function ChainOutcome({ sessionId, run, timeline, children }: ChainOutcomeProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // A shared constant, so that the memo in useOutcomeRows does not run again on each render of a
  // run without entries.
  const entries = timeline?.entries ?? EMPTY_TIMELINE_ENTRIES;
  // From the first entry to the run's last update: 1000 and 61000 give 60000. Without entries the
  // update is subtracted from itself, which gives 0.
  const elapsed = run.updatedAt - (entries[0]?.at ?? run.updatedAt);
  const duration = isWorthTelling(elapsed) ? t("writing.outcome.duration", { d: formatElapsed(elapsed) }) : "";
  return (
    <>
      {children}
      {run.status === "completed" && (
        <CompletedOutcome sessionId={sessionId} entries={entries} duration={duration} t={t} />
      )}
      {run.status === "error" && <FailedOutcome sessionId={sessionId} run={run} entries={entries} t={t} />}
      {run.status === "aborted" && (
        <section className={styles.card} data-outcome="aborted">
          <h2>
            <i>
              <Signs>⏸</Signs>
            </i>
            {t("writing.outcome.abortedTitle")}
            <small>{duration}</small>
          </h2>
          <p>{t("writing.outcome.abortedBody")}</p>
          <p>{t("writing.outcome.abortedKept")}</p>
          <p>{t("writing.outcome.retryHint")}</p>
          <footer>
            <BackToChat t={t} />
          </footer>
        </section>
      )}
    </>
  );
}

interface CompletedOutcomeProps {
  sessionId: string;
  entries: readonly ChainTimelineEntry[];
  /**
   * Empty when the time is not worth telling.
   */
  duration: string;
  t: Lookup;
}

function CompletedOutcome({ sessionId, entries, duration, t }: CompletedOutcomeProps) {
  const rows = useOutcomeRows(sessionId, entries);
  const { prose, counts, notes } = rows;
  // Undefined or false leaves the usual subtitle, so a chapter whose derivation nobody has looked
  // at is not called partly read. Without a prose row there is no chapter to ask about.
  const isPartlyRead = useAppStore((state) => prose && state.chapterDerivationByChapter[prose.chapterId]?.stale);
  return (
    <section className={styles.card} data-outcome="completed">
      <h2>
        <i>✓</i>
        {t("writing.outcome.completedTitle")}
        <small>{duration}</small>
      </h2>
      <p>{t(isPartlyRead ? "writing.outcome.partlyRead" : "writing.outcome.completedSub")}</p>
      {prose || counts.length > 0 || notes.length > 0 ? (
        <ul>
          {prose && <ProseRow {...prose} t={t} />}
          {counts.map((row) => (
            <CountRow key={row.metric} {...row} t={t} />
          ))}
          {notes.map((row) => (
            <NoteRow key={row.metric} {...row} t={t} />
          ))}
        </ul>
      ) : (
        <p>{t("writing.outcome.noRows")}</p>
      )}
    </section>
  );
}

/**
 * The store values are selected one by one and combined in a memo, because a selector that built
 * the rows itself would return a new object at each call.
 */
function useOutcomeRows(sessionId: string, entries: readonly ChainTimelineEntry[]): OutcomeRows {
  const pendingPatchBySession = useAppStore((state) => state.pendingPatchBySession);
  const projectPath = useAppStore((state) => state.currentProject?.path);
  // The chapter under review goes before the one that the run recorded; undefined when neither
  // names one.
  const reviewedChapterId = useAppStore(
    (state) => state.pausedReviewBySession[sessionId]?.chapterId ?? state.chainRunBySession[sessionId]?.chapterId,
  );
  const novelChapters = useAppStore((state) => state.novelChapters);
  return useMemo(() => {
    // The envelopes come with those of the observed run first, so looking at the first is enough:
    // if it does not match, none does.
    const [first] = projectChapterCandidateEnvelopes({
      pendingPatchBySession,
      projectPath,
      sessionProjects: getSessionProject,
      observedSessionId: sessionId,
    });
    // The chapter of another run is no result of this one.
    const pendingChapterCandidateChapterId = first?.chainMatched ? first.chapterId : null;
    return projectOutcomeRows({ entries, pendingChapterCandidateChapterId, reviewedChapterId, novelChapters });
  }, [pendingPatchBySession, projectPath, sessionId, entries, reviewedChapterId, novelChapters]);
}

function ProseRow({ chapterId, path, t }: NonNullable<OutcomeRows["prose"]> & { t: Lookup }) {
  // The chapter may be absent from the list, for instance before the story has it. Then the path
  // stands alone, without a button to open it.
  const chapter = useAppStore((state) => state.novelChapters.find(({ id }) => id === chapterId));
  return (
    <li data-metric="prose">
      <i>
        <Signs>📄</Signs>
      </i>
      <span>{path}</span>
      {chapter && (
        <Button small quiet onClick={() => void openWriting(chapter)}>
          {t("writing.outcome.openProse")}
        </Button>
      )}
    </li>
  );
}

function CountRow({ metric, count, t }: OutcomeCount & { t: Lookup }) {
  // Decides the sign, the unit and the button together; any other metric gets the thread, the item
  // unit and no button.
  const isWorld = metric === "worldEvents";
  return (
    <li data-metric={metric}>
      <i>
        <Signs>{isWorld ? "🌍" : "🧵"}</Signs>
      </i>
      <span>
        {t(`writing.outcome.${metric}`)} <b>{formatCount(count)}</b>{" "}
        {t(isWorld ? "writing.outcome.unitEvents" : "writing.outcome.unitItems")}
      </span>
      {isWorld && (
        <Button small quiet onClick={() => useAppStore.getState().setActiveSidebarPanel("world")}>
          {t("writing.outcome.openWorld")}
        </Button>
      )}
    </li>
  );
}

/**
 * The text is made from the timeline line in the current language. Only the storySync note has a
 * button, which opens the agent panel.
 */
function NoteRow({ metric, line, t }: OutcomeNote & { t: Lookup }) {
  return (
    <li data-metric={metric}>
      <i>◈</i>
      <span>{nodeText(line, t)}</span>
      {metric === "storySync" && (
        <Button small quiet onClick={() => useAppStore.getState().setAgentPanelOpen(true)}>
          {t("writing.outcome.openChat")}
        </Button>
      )}
    </li>
  );
}
