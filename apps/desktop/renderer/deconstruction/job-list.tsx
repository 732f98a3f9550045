/*
 * Lists the deconstruction jobs from the app store and marks the selected one. The list works out
 * the name of a job from its material and hands it to a memoized row, which reads the language
 * itself and selects its job in the store when clicked. A failed load is told above whatever jobs
 * the store still holds, with a way to try again.
 */
import { type DeconListedJob, parseDeconMaterialRef } from "@tessary/shared-contracts";
import { memo } from "react";
import { CodexRow } from "../kit/codex";
import { errorText } from "../locales/error-text";
import { useI18n } from "../locales/use-i18n";
import { materialLabel } from "../material-library/material-label";
import { formatMoment } from "../shell/format-moment";
import { useAppStore } from "../store/use-app-store";
import styles from "./job-list.module.css";
import { JobStatus } from "./job-status";
import { LoadFailure } from "./load-failure";
import { deconTierLabelKey } from "./pass-labels";

type MaterialNames = Readonly<Record<string, string>>;

/**
 * A reference that does not parse is shown as it stands, so the row still has a name.
 */
function deconJobName(materialRef: string, materialNames: MaterialNames): string {
  const material = parseDeconMaterialRef(materialRef);
  return material ? materialLabel(materialNames, material.materialId) : materialRef;
}

/** All jobs, whatever project their material belongs to. That there are none yet is said beside the list. */
export function JobList({ materialNames }: { materialNames: MaterialNames }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const jobs = useAppStore((state) => state.deconJobs);
  const isLoading = useAppStore((state) => state.deconJobsLoading);
  const error = useAppStore((state) => state.deconJobsError);
  const selectedJobId = useAppStore((state) => state.deconSelectedJobId);
  // Taken from the store without subscribing, since an action is called here and not drawn.
  const { loadDeconJobs } = useAppStore.getState();
  // The loading line needs an empty list, so loading again leaves the rows that are there in
  // place.
  return (
    <>
      {error !== null && <LoadFailure message={error} onRetry={() => void loadDeconJobs(true)} t={t} />}
      {jobs.length === 0 && isLoading && <p className={styles.hint}>{t("decon.list.loading")}</p>}
      {jobs.map((job) => (
        <JobRow
          key={job.jobId}
          job={job}
          name={deconJobName(job.materialRef, materialNames)}
          isSelected={job.jobId === selectedJobId}
        />
      ))}
    </>
  );
}

const CREATED_AT = { dateStyle: "short", timeStyle: "short" } as const;

/**
 * The name comes in as a finished string, so that memo can compare it by value: when the names of
 * materials change, a row whose name, job and selection are the same is not drawn again by the
 * list.
 */
const JobRow = memo(({ job, name, isSelected }: { job: DeconListedJob; name: string; isSelected: boolean }) => {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  // Falsy unless the job has failed and has an error, in which case the summary leaves the line
  // out.
  const failure = job.status === "failed" && job.error && errorText(job.error, t);
  return (
    <CodexRow
      name={name}
      current={isSelected}
      className={styles.row}
      onClick={() => useAppStore.getState().selectDeconJob(job.jobId)}
      badges={<JobStatus job={job} t={t} />}
      summary={
        <>
          <span>{t(deconTierLabelKey(job.tier))}</span>
          <time dateTime={job.createdAt}>{formatMoment(job.createdAt, locale, CREATED_AT)}</time>
          {failure && (
            <span className={styles.failure} title={failure}>
              {failure}
            </span>
          )}
        </>
      }
    />
  );
});
// An arrow function passed straight to memo has no name for React's developer tools to show.
JobRow.displayName = "JobRow";
