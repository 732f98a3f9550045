/*
 * Shows the style reports of a job, or measured figures in their place when there are none, and
 * offers the export into the project below either. The figures are requested just for that second
 * case and checked for their shape before they are drawn. The export button keeps its own busy
 * state and leaves the dialog and the notices to exportStyle.
 */
import { type DeconReportMeta, type DeconStatsPayload, isRecord } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import type { ChapterLabels } from "../pass-labels";
import { isDeconStyleStatsLike } from "../payload-shapes";
import { ReportColumns } from "./report-view";
import { exportStyle } from "./style-export";
import styles from "./style-tab.module.css";
import { useProducts } from "./use-products";

interface StyleTabProps {
  jobId: string;
  metas: readonly DeconReportMeta[];
  chapterLabels: ChapterLabels;
  t: Lookup;
}

/** How the book is written, and the way of that into a project's style card. */
export function StyleTab({ jobId, metas, chapterLabels, t }: StyleTabProps) {
  // With reports at hand the products are not wanted, which spares the fetch. The hook itself
  // still has to be called on every render.
  const stats = useStyleStats(jobId, metas.length === 0);
  return (
    <div className={styles.tab}>
      {metas.length > 0 && (
        <ReportColumns
          jobId={jobId}
          metas={metas}
          labelOf={({ kind }) => t(`decon.reportKind.${kind}`)}
          chapterLabels={chapterLabels}
          t={t}
        />
      )}
      {metas.length === 0 && stats && <StyleStats stats={stats} t={t} />}
      {metas.length === 0 && !stats && <p className={styles.faint}>{t("decon.output.styleEmpty")}</p>}
      <ExportButton jobId={jobId} t={t} />
    </div>
  );
}

type Stats = DeconStatsPayload["styleStats"];

/**
 * Undefined stands alike for rows that have not come, a failed read, a missing "stats" unit and a
 * payload of the wrong shape. StyleTab shows the same empty text for all of them.
 */
function useStyleStats(jobId: string, isWanted: boolean): Stats | undefined {
  const { rows } = useProducts(jobId, { pass: "p3b" }, isWanted);
  const payload = rows?.find(({ unit }) => unit === "stats")?.payload;
  // The outer record is checked first because reading styleStats from null or undefined would
  // throw.
  return isRecord(payload) && isDeconStyleStatsLike(payload.styleStats) ? payload.styleStats : undefined;
}

function StyleStats({ stats, t }: { stats: Stats; t: Lookup }) {
  // The average is rounded to a whole number, so 18.6 is shown as 19. The count and the maximum
  // are passed on as stored.
  const distribution = ({ count, avg, max }: Stats["sentenceChars"]) =>
    t("decon.output.styleDistribution", { count, avg: Math.round(avg), max });
  // The ratio lies between 0 and 1, as isDeconStyleStatsLike has made sure, and is shown as a
  // whole percentage: 0.376 becomes 38.
  return (
    <section className={styles.stats}>
      <h4>{t("decon.output.styleStatsTitle")}</h4>
      <dl>
        <dt>{t("decon.output.styleSentenceLabel")}</dt>
        <dd>{distribution(stats.sentenceChars)}</dd>
        <dt>{t("decon.output.styleParagraphLabel")}</dt>
        <dd>{distribution(stats.paragraphChars)}</dd>
        <dt>{t("decon.output.styleDialogueLabel")}</dt>
        <dd>{t("decon.output.styleDialogueRatio", { ratio: Math.round(stats.dialogueLineRatio * 100) })}</dd>
      </dl>
      <p className={styles.faint}>{t("decon.output.styleNeedsDimension")}</p>
    </section>
  );
}

function ExportButton({ jobId, t }: { jobId: string; t: Lookup }) {
  // Reduced to a boolean, so that the button is drawn anew when a project with an id comes or
  // goes, not at other changes to the project.
  const hasProject = useAppStore((state) => Boolean(state.currentProject?.projectId));
  const [isBusy, setIsBusy] = useState(false);
  async function run() {
    setIsBusy(true);
    // Needs no try here: exportStyle turns errors from its fetch, dialog, saving and writing into
    // notices and then resolves. It resolves as well when the author declines, so the button is
    // freed again.
    await exportStyle(jobId);
    setIsBusy(false);
  }
  // Undefined while a project is open, which leaves the tooltip without a label and hides the line
  // below the button.
  const reason = hasProject ? undefined : t("decon.output.styleExportNoProject");
  return (
    <div className={styles.export}>
      <Tooltip label={reason} placement="top">
        <span>
          <Button busy={isBusy} disabled={!hasProject} onClick={() => void run()}>
            {t("decon.output.styleExport")}
          </Button>
        </span>
      </Tooltip>
      {reason && <p className={styles.faint}>{reason}</p>}
    </div>
  );
}
