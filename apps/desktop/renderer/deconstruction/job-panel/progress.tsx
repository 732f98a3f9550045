/*
 * Shows a bar and a line for the pass at work, and below them a list of the passes with their
 * states. The counts come from the detail as last read, filled up with units to come while the job
 * can still go on. Live events move only the running line between two readings; the rest renders
 * again when the pass itself changes. So the frequent events stay out of the list, which may be
 * long.
 */
import type { DeconJobDetail, DeconJobStatus } from "@tessary/shared-contracts";
import { memo, useMemo } from "react";
import { Icon } from "../../kit/icon";
import { Progress } from "../../kit/progress";
import type { Lookup } from "../../locales/translate";
import { formatElapsedMs } from "../../shell/format-elapsed";
import { useAppStore } from "../../store/use-app-store";
import { deconPassText, deconStatusKey } from "../pass-labels";
import { type DeconPassSummary, deconPassEtaMs, summarizeDeconPassStates } from "../pass-progress";
import { liveEventOf, useElapsedMs, useLiveEvent } from "./live-event";
import styles from "./progress.module.css";
import { countsThroughBook, runningPassAt, withUnitsToCome } from "./running-pass";
import { unitText } from "./unit-text";

interface PassProgressProps {
  detail: DeconJobDetail;
  t: Lookup;
}

/** Nothing comes any more, or the book has changed and its chapters with it. */
const ENDED: readonly DeconJobStatus[] = ["done", "cancelled", "stale"];

/** How far each pass of the job has come. */
export function PassProgress({ detail, t }: PassProgressProps) {
  const { job, passStates, chapterLabels } = detail;
  const { jobId, status } = job;
  // Selects the name of the pass, not the event. A string that stays equal causes no render,
  // however many events arrive within one pass.
  const runningPass = useAppStore(({ deconProgress }) =>
    status === "running" ? (liveEventOf(deconProgress, { jobId, status })?.pass ?? null) : null,
  );
  // The memo also keeps the summaries the same objects between renders, which the memoised list
  // relies on.
  const { summaries, current, etaMs } = useMemo(() => {
    // With no running pass, as in a paused job, the pass updated last is the one filled up. An
    // ended job shows just the units it has.
    const states = ENDED.includes(status) ? passStates : withUnitsToCome(passStates, runningPass, chapterLabels);
    const summaries = summarizeDeconPassStates(states);
    const current = summaries.find(({ pass }) => pass === runningPass);
    // Reckoned from the filled-up states, so the units still to come are part of the estimate.
    return { summaries, current, etaMs: current ? deconPassEtaMs(states, current.pass) : null };
  }, [passStates, chapterLabels, runningPass, status]);

  const isLoading = useAppStore((state) => state.deconDetailLoading);
  // A running pass is enough to go on, even before any of its units has been read.
  if (summaries.length === 0 && runningPass === null) {
    // A job that was never started has none, however often it is read.
    return isLoading && status !== "pending" && <p className={styles.coverage}>{t("decon.list.loading")}</p>;
  }
  // Units to come are in `total`: a running pass with 30 of 400 chapters done is not complete.
  const complete = summaries.filter(({ done, total }) => done === total).length;
  return (
    <section className={styles.progress}>
      {runningPass !== null && <RunningPassLine detail={detail} summary={current} etaMs={etaMs} t={t} />}
      {summaries.length > 0 && (
        <>
          <p className={styles.coverage}>
            {t("decon.progress.passCoverage", { done: complete, total: summaries.length })}
          </p>
          <PassList summaries={summaries} current={current} t={t} />
        </>
      )}
    </section>
  );
}

interface RunningPassLineProps extends PassProgressProps {
  /** Of the running pass, when the job was last read. */
  summary: DeconPassSummary | undefined;
  /**
   * Null when the running pass has no summary yet or its pace is not known.
   */
  etaMs: number | null;
}

function RunningPassLine({ detail: { job, chapterLabels }, summary, etaMs, t }: RunningPassLineProps) {
  const event = useLiveEvent(job);
  const elapsedMs = useElapsedMs(event);
  // The status may have changed since the last event, which then no longer counts.
  if (!event?.pass) return null;
  // Event and summary can be of different passes for a moment. Without this check, the chapter of
  // a new pass would be measured against the total of the old one.
  const now = summary?.pass === event.pass ? runningPassAt(summary, etaMs, event.unit) : undefined;
  const pass = deconPassText(event.pass, t);
  // An event without a unit leaves a gap here, which the filter below removes together with its
  // dot.
  const line = [pass, event.unit && unitWithTotal(event.unit), formatElapsedMs(elapsedMs)];

  function unitWithTotal(unit: string): string {
    const text = unitText(unit, chapterLabels, t);
    // A chapter gets "of 400"; a unit such as "character" in pass "p2" is named alone.
    return now && countsThroughBook(unit) ? t("decon.progress.unitOfTotal", { unit: text, total: now.total }) : text;
  }
  return (
    <div className={styles.running}>
      {now && (
        <>
          <Progress value={now.total === 0 ? 0 : now.done / now.total} aria-label={pass} />
          <span className={styles.figures}>
            {t("decon.progress.total", { done: now.done, total: now.total })}
            {now.leftMs !== null &&
              `${t("common.dot")}${t("decon.progress.eta", { eta: formatElapsedMs(now.leftMs) })}`}
          </span>
        </>
      )}
      <p>
        <Icon name="progress_activity" small turning />
        {line.filter(Boolean).join(t("common.dot"))}
      </p>
    </div>
  );
}

/** One pass of a few units fails, and the job with it: the worst state is what counts. */
function passState({ failed, capped, running, done, total }: DeconPassSummary) {
  // The order decides: one failed unit beside 399 finished ones makes the pass "failed", and a
  // capped unit outweighs a running one.
  if (failed > 0) return "failed";
  if (capped > 0) return "capped";
  if (running > 0) return "running";
  return done === total ? "done" : "pending";
}

interface PassListProps {
  summaries: readonly DeconPassSummary[];
  /** The line above counts its units as they are done. */
  current: DeconPassSummary | undefined;
  t: Lookup;
}

/**
 * Skips the renders that the parent makes when only the loading flag has changed.
 */
const PassList = memo(function PassList({ summaries, current, t }: PassListProps) {
  return (
    <ul className={styles.passes}>
      {summaries.map((summary) => {
        const state = passState(summary);
        return (
          <li key={summary.pass}>
            <i className={styles.dot} data-state={state} role="img" aria-label={t(deconStatusKey(state))} />
            <span>{deconPassText(summary.pass, t)}</span>
            {summary !== current && <small>{`${summary.done}/${summary.total}`}</small>}
          </li>
        );
      })}
    </ul>
  );
});
