import { compareFileNames, type DeconJobDetail, type DeconReportMeta } from "@tessary/shared-contracts";
import { type MouseEvent, type Ref, useEffect, useMemo, useRef } from "react";
import { Tabs } from "../../kit/tabs";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { FindingsReview } from "../findings/findings-review";
import { deconCraftDimensionCount } from "../job-rules";
import { LoadFailure } from "../load-failure";
import { OUTPUT_TABS, type OutputTabId, TAB_KINDS } from "../pass-labels";
import { CanonTab } from "./canon-tab";
import { openReport } from "./open-report";
import styles from "./output-tabs.module.css";
import { ReportTab } from "./report-view";
import { StyleTab } from "./style-tab";

interface OutputTabsProps {
  ref: Ref<HTMLElement>;
  detail: DeconJobDetail;
  /** Job and tab of the reports that were opened without being asked for. Grows here, and outlives the choice of another job. */
  openedByItself: Set<string>;
  showsRawCanon: boolean;
  onShowRawCanon: (showsRaw: boolean) => void;
  t: Lookup;
}

/** What the job has produced, a tab for each kind. */
export function OutputTabs({ ref, detail, openedByItself, showsRawCanon, onShowRawCanon, t }: OutputTabsProps) {
  const { job, canon, chapterLabels } = detail;
  const hasCraft = deconCraftDimensionCount(job.dimensions) > 0;
  // Another job may have been read under a tab that this one has not.
  const tab = useAppStore(({ deconOutputTab }) =>
    deconOutputTab === "craft" && !hasCraft ? "reading" : deconOutputTab,
  );
  const metas = useReportsOf(job.jobId, tab);
  useFirstReport(detail, tab, metas, openedByItself);
  const report = { jobId: job.jobId, chapterLabels, t };
  return (
    <section ref={ref} className={styles.outputs} {...useTabPresses(tab)}>
      <Tabs
        value={tab}
        onValueChange={openTab}
        items={OUTPUT_TABS.filter(({ id }) => id !== "craft" || hasCraft).map(({ id, labelKey }) => ({
          value: id,
          label: t(labelKey),
        }))}
        aria-label={t("decon.title")}
        className={styles.tabs}
        panelClassName={styles.content}
      >
        {tab === "canon" ? (
          <CanonTab
            canon={canon}
            chapterLabels={chapterLabels}
            showsRaw={showsRawCanon}
            onShowRaw={onShowRawCanon}
            t={t}
          />
        ) : tab === "craft" ? (
          <div className={styles.sheet}>
            <FindingsReview job={job} t={t} />
          </div>
        ) : metas === null ? (
          <ReportListOnItsWay jobId={job.jobId} t={t} />
        ) : tab === "style" ? (
          <StyleTab metas={metas} {...report} />
        ) : (
          <ReportTab key={tab} tab={tab} tier={job.tier} metas={metas} {...report} />
        )}
      </Tabs>
    </section>
  );
}

function openTab(tab: OutputTabId) {
  const { setDeconOutputTab, clearDeconReportContent } = useAppStore.getState();
  setDeconOutputTab(tab);
  clearDeconReportContent();
}

/** Pressing the tab that is chosen already closes its report. The tabs themselves tell only of a change. */
function useTabPresses(tab: OutputTabId) {
  const before = useRef<OutputTabId>(undefined);
  return {
    onPointerDownCapture() {
      before.current = tab;
    },
    onClick({ target, detail: presses }: MouseEvent) {
      const isTab = target instanceof Element && target.closest('[role="tab"]') !== null;
      // The pointer changes the tab when it goes down, the keyboard before Enter.
      if (isTab && (presses === 0 || before.current === tab)) useAppStore.getState().clearDeconReportContent();
    },
  };
}

/** The reports of the tab in the order of the book; null until the list of this job has come. */
function useReportsOf(jobId: string, tab: OutputTabId): readonly DeconReportMeta[] | null {
  const all = useAppStore((state) => state.deconReportMetas);
  const isOfJob = useAppStore((state) => state.deconReportMetasLoadedFor === jobId);
  return useMemo(() => {
    if (!isOfJob) return null;
    return all
      .filter(({ kind }) => kind === TAB_KINDS[tab])
      .sort((one, other) => compareFileNames(one.unit, other.unit));
  }, [all, isOfJob, tab]);
}

/** The first report of a finished job opens by itself, once in each tab: what the author closes stays closed. */
function useFirstReport(
  { job }: DeconJobDetail,
  tab: OutputTabId,
  metas: readonly DeconReportMeta[] | null,
  opened: Set<string>,
) {
  const isReportOpen = useAppStore((state) => state.deconReportContentKey !== null);
  const { jobId, status } = job;
  const first = metas?.[0];
  useEffect(() => {
    const place = `${jobId}:${tab}`;
    if (status !== "done" || isReportOpen || !first || opened.has(place)) return;
    opened.add(place);
    void openReport(jobId, first);
  }, [jobId, status, tab, isReportOpen, first, opened]);
}

function ReportListOnItsWay({ jobId, t }: { jobId: string; t: Lookup }) {
  const error = useAppStore((state) => state.deconReportsError);
  if (error === null) return <p className={styles.faint}>{t("decon.output.loading")}</p>;
  const retry = () => void useAppStore.getState().loadDeconReportMetas(jobId, true);
  return <LoadFailure message={error} onRetry={retry} t={t} />;
}
