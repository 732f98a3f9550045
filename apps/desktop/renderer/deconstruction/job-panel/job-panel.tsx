/*
 * Draws the selected job from its header down to its craft findings. The id comes from the store,
 * and an effect asks the store to load the detail and the report list whenever that id changes.
 * The parts below the header get the detail only once it belongs to the selected id; until then a
 * loading line or an error stands in their place. While the job runs, a hook keeps the detail up
 * to date, and the parts follow from the store.
 */
import { parseDeconMaterialRef } from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { Notice } from "../../kit/notice";
import { useI18n } from "../../locales/use-i18n";
import { materialLabel } from "../../material-library/material-label";
import { useAppStore } from "../../store/use-app-store";
import { openReadingMap } from "../outputs/open-report";
import { OutputTabs } from "../outputs/output-tabs";
import { JobBanner } from "./banner";
import { CraftZone } from "./craft-zone";
import { ReviewGate } from "./gate";
import { useJobActions } from "./job-actions";
import { JobHeader } from "./job-header";
import styles from "./job-panel.module.css";
import { PassProgress } from "./progress";
import { useReadWhileRunning } from "./read-while-running";

interface DeconJobPanelProps {
  /** By material id. */
  materialNames: Readonly<Record<string, string>>;
}

/** Everything about the selected deconstruction: how far it is, what it asks, what it has found. */
export function DeconJobPanel({ materialNames }: DeconJobPanelProps) {
  const jobId = useAppStore((state) => state.deconSelectedJobId);
  return jobId === null ? null : <JobPanel jobId={jobId} materialNames={materialNames} />;
}

/**
 * Has no key, so going from one job to another keeps the component, its state and its refs.
 */
function JobPanel({ jobId, materialNames }: DeconJobPanelProps & { jobId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // While a job is on its way, the last one is still there.
  const detail = useAppStore(({ deconDetail }) => (deconDetail?.job.jobId === jobId ? deconDetail : null));
  const isLoading = useAppStore((state) => state.deconDetailLoading);
  const error = useAppStore((state) => state.deconDetailError);
  const actions = useJobActions();
  // A job that waits for nothing has no `waitsFor`, so no checkpoint matches, even though its
  // reviews may still be undecided.
  const waiting = detail?.reviews.find(({ checkpoint }) => checkpoint === detail.job.waitsFor) ?? null;
  useReadWhileRunning(detail);
  const [showsRawCanon, setShowsRawCanon] = useState(false);
  // Shared with the outputs for as long as the panel is mounted, so that a report opened without a
  // click is not opened again. In a ref, because adding to it need not render anything.
  const openedByItself = useRef(new Set<string>());
  const outputs = useRef<HTMLElement>(null);
  useEffect(() => {
    // Taken from the store without subscribing, so that only a new id runs the effect again.
    const state = useAppStore.getState();
    void state.loadDeconJobDetail(jobId, false);
    void state.loadDeconReportMetas(jobId, false);
  }, [jobId]);

  // The list knows the book before the job itself has come.
  const listedRef = useAppStore(({ deconJobs }) => deconJobs.find((job) => job.jobId === jobId)?.materialRef);
  // The detail's own reference goes before the one in the list. One that cannot be parsed gives
  // null, and the title stays empty.
  const materialId = parseDeconMaterialRef(detail?.job.materialRef ?? listedRef ?? "")?.materialId ?? null;
  async function openReading() {
    await openReadingMap(jobId);
    // Without its text the page may be too short to bring it up.
    requestAnimationFrame(() => outputs.current?.scrollIntoView({ block: "start" }));
  }
  return (
    <div className={styles.panel}>
      <JobHeader
        jobId={jobId}
        detail={detail}
        title={materialId === null ? "" : materialLabel(materialNames, materialId)}
        actions={actions}
        t={t}
      />
      {detail && <JobBanner detail={detail} waiting={waiting} onOpenReading={() => void openReading()} t={t} />}
      {!detail && isLoading && <p className={styles.faint}>{t("decon.list.loading")}</p>}
      {error !== null && (
        <Notice tone="danger" role="alert">
          {t("decon.list.error", { message: error })}
        </Notice>
      )}
      {detail && (
        <>
          {waiting && <ReviewGate detail={detail} checkpoint={waiting.checkpoint} actions={actions} t={t} />}
          <PassProgress detail={detail} t={t} />
          <OutputTabs
            ref={outputs}
            detail={detail}
            openedByItself={openedByItself.current}
            showsRawCanon={showsRawCanon}
            onShowRawCanon={setShowsRawCanon}
            t={t}
          />
          <CraftZone status={detail.job.status} materialId={materialId} t={t} />
        </>
      )}
    </div>
  );
}
