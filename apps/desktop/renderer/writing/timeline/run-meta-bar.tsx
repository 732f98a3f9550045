/*
 * Draws the header line of a chapter run: title, segment and lap, status, elapsed time, model and
 * an optional button. Segment, laps and start time are worked out from the timeline entries by
 * projectTimelineFeedMeta, the status comes from the run, and a clock that ticks only while the
 * run is running drives the time. Without a run the bar shows the status running.
 */
import { useEffect, useMemo, useState } from "react";
import { fallbackReasonLabel } from "../../agent-panel/list/notice-strips";
import { type ChainRunState, type ChainTimeline, EMPTY_TIMELINE_ENTRIES } from "../../agent-panel/records";
import { Badge, type BadgeTone } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Signs } from "../../kit/signs";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import type { ModelChipView } from "./model-chip";
import { projectTimelineFeedMeta } from "./project-feed";
import styles from "./run-meta-bar.module.css";
import { formatElapsed, isWorthTelling } from "./run-times";

const TICK_MS = 1000;

/**
 * A Record over the status, so that a new status does not compile until it has a tone.
 */
const TONES: Record<ChainRunState["status"], BadgeTone> = {
  running: "work",
  paused: "author",
  completed: "success",
  error: "danger",
  aborted: "plain",
};

interface ChainRunMetaBarProps {
  run: ChainRunState | undefined;
  timeline: ChainTimeline | undefined;
  chapterTitle?: string | undefined;
  modelChip?: ModelChipView | undefined;
  /** The time, where it is not that of the clock. */
  now?: number;
  /** What the author can do about the run. */
  action?: { label: string; isPrimary?: boolean; onClick: () => void } | undefined;
}

/** Where a chapter run stands, in a line. */
export function ChainRunMetaBar({ run, timeline, chapterTitle, modelChip, now, action }: ChainRunMetaBarProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const status = run?.status ?? "running";
  const clock = useRunClock(status === "running");
  // A run that is not running is measured to its last update, so that its time stands still.
  const stoppedAt = status === "running" ? undefined : run?.updatedAt;
  // The shared empty list is the same object at each render; a new array here would make the memo
  // below compute again each time.
  const entries = timeline?.entries ?? EMPTY_TIMELINE_ENTRIES;
  const { activeSegment, currentLap, completedLaps, startedAt } = useMemo(
    () => projectTimelineFeedMeta(entries),
    [entries],
  );
  // Within the loop the current lap is named; the count of completed laps shows only while another
  // segment is active.
  const isInLoop = activeSegment === "loop";
  // A given now wins over the last update, and that over the clock. A run begun at 100_000 and
  // last updated at 161_000 gives 61_000, written 1:01. The 0 is never seen, since the time is
  // drawn only when startedAt is not null.
  const elapsed = (now ?? stoppedAt ?? clock) - (startedAt ?? 0);
  return (
    <header className={styles.bar} data-status={status}>
      <h1>{chapterTitle ?? t("writing.run.fallbackTitle")}</h1>
      {activeSegment && (
        <span>
          {t(`chain.segment.${activeSegment}`)}
          {isInLoop && currentLap !== null && <b> · {t("chain.lap.label", { n: currentLap })}</b>}
        </span>
      )}
      {completedLaps > 0 && !isInLoop && (
        <span data-laps={completedLaps}>{t("writing.run.lapsDone", { n: completedLaps })}</span>
      )}
      <Badge tone={TONES[status]}>{t(`writing.run.status.${status}`)}</Badge>
      {startedAt !== null && (status === "running" || isWorthTelling(elapsed)) && (
        <time>
          <Signs>{`⏱ ${formatElapsed(elapsed)}`}</Signs>
        </time>
      )}
      {modelChip && <ModelChip {...modelChip} t={t} />}
      {action && (
        <Button small primary={action.isPrimary} className={styles.action} onClick={action.onClick}>
          {action.label}
        </Button>
      )}
    </header>
  );
}

function ModelChip({ name, fallbackFrom, reason, t }: ModelChipView & { t: Lookup }) {
  return (
    <span className={styles.model}>
      {name}
      {fallbackFrom && (
        <Tooltip label={reason ? fallbackReasonLabel(reason, t) : undefined}>
          <span className={styles.fallback}>{t("writing.run.modelFallback", { from: fallbackFrom })}</span>
        </Tooltip>
      )}
    </span>
  );
}

/** Stands still with the run, and goes on with it. */
function useRunClock(isRunning: boolean): number {
  // Date.now is passed, not called, so that React reads it for the first render only.
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    // Without this the old timer would go on after the run stops or the bar is gone.
    return () => clearInterval(timer);
  }, [isRunning]);
  return now;
}
