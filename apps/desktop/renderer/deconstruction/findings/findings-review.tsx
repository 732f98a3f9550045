/*
 * Shows the findings of a job as one flat, windowed list in which a heading for each dimension is
 * followed by its findings. The hook reads the dimensions in turn, so the list grows while the
 * loading line stands below it. A failure takes the place of that line and leaves what was found
 * so far on show.
 */
import type { DeconJob } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { WindowedRows } from "../../kit/windowed-rows";
import type { Lookup } from "../../locales/translate";
import { LoadFailure } from "../load-failure";
import { Finding } from "./finding";
import styles from "./findings.module.css";
import { useFindings } from "./use-findings";

interface FindingsReviewProps {
  job: Pick<DeconJob, "jobId" | "dimensions">;
  t: Lookup;
}

/** What a job has found of the craft, dimension by dimension. */
export function FindingsReview({ job, t }: FindingsReviewProps) {
  const { found, isComplete, error, retry } = useFindings(job);
  // Rebuilt when another dimension has come or the language changes. Two findings for fubi give
  // the keys "fubi", "fubi 0" and "fubi 1", so a heading and its findings do not clash.
  const rows = useMemo(
    () =>
      found.flatMap(({ dimension, findings }) => [
        {
          key: dimension,
          isHeading: true,
          view: () => (
            <h3 className={styles.dimension}>
              {t("decon.review.findingsFor", { dim: t(`decon.dim.${dimension}`), count: findings.length })}
            </h3>
          ),
        },
        ...findings.map((finding, at) => ({
          key: `${dimension} ${at}`,
          view: () => <Finding finding={finding} t={t} />,
        })),
      ]),
    [found, t],
  );
  return (
    <div className={styles.findings}>
      <WindowedRows rows={rows} />
      {error !== undefined && <LoadFailure message={error} onRetry={retry} t={t} />}
      {error === undefined && !isComplete && <p className={styles.faint}>{t("decon.output.loading")}</p>}
      {isComplete && found.length === 0 && <p className={styles.faint}>{t("decon.review.noFindings")}</p>}
    </div>
  );
}
