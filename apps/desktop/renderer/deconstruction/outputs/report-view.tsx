/*
 * Draws a two-column reader, with a list of report rows on the left and the text of the open
 * report on the right. ReportTab picks the empty message or hint of its tab and passes the list on
 * to ReportColumns, which also works alone with other row labels. A click on a row calls
 * openReport and keeps nothing here. The open key, the loading state and the text are read back
 * from the app store, so the marked row, the hint and ReportBody depend on the same shared state.
 */
import type { DeconReportMeta, DeconTier } from "@tessary/shared-contracts";
import { type ReactNode, useMemo } from "react";
import { useLinesInView } from "../../kit/lines-in-view";
import { Row } from "../../kit/row";
import type { Lookup } from "../../locales/translate";
import { MarkdownBlock } from "../../markdown/markdown-block";
import { renderMarkdown } from "../../markdown/render-markdown";
import { useAppStore } from "../../store/use-app-store";
import {
  type ChapterLabels,
  deconChapterUnitLabel,
  deconReportUnitLabel,
  deconUnitLabelText,
  type OutputTabId,
} from "../pass-labels";
import { openReport } from "./open-report";
import styles from "./report-view.module.css";

const TEXTS = {
  reading: { empty: "decon.output.readingEmpty", hint: "decon.output.selectReport" },
  chapters: { empty: "decon.output.chaptersEmpty", hint: "decon.output.selectChapter" },
  scenes: { empty: "decon.output.scenesEmpty", hint: "decon.output.selectScene" },
} as const;

interface ReportsProps {
  jobId: string;
  metas: readonly DeconReportMeta[];
  chapterLabels: ChapterLabels;
  t: Lookup;
}

interface ReportTabProps extends ReportsProps {
  /**
   * The three tabs left out have no entry in TEXTS, which ReportTab indexes by tab without a
   * fallback. A tab that is let in here needs its texts there first.
   */
  tab: Exclude<OutputTabId, "style" | "canon" | "craft">;
  tier: DeconTier;
}

export function ReportTab({ tab, tier, metas, chapterLabels, t, ...rest }: ReportTabProps) {
  // One that is gone was asked for, but has no text.
  const isReportOpen = useAppStore((state) => state.deconReportContentLoading || state.deconReportContent !== null);
  // Without reports the columns are not mounted, so a text still held in the store is not drawn
  // under an empty tab. The hint about the coarse tier is added for chapters and scenes but not
  // for the reading.
  if (metas.length === 0) {
    return (
      <div className={styles.empty}>
        <p>{t(TEXTS[tab].empty)}</p>
        {tab !== "reading" && tier === "coarse" && <p>{t("decon.output.coarseLockedHint")}</p>}
      </div>
    );
  }
  // The hint is false once a report is open or loading, and ReportColumns then leaves out its
  // paragraph. What remains in rest is the jobId.
  return (
    <ReportColumns
      metas={metas}
      labelOf={({ unit }) => deconUnitLabelText(deconReportUnitLabel(unit, chapterLabels), t)}
      hint={!isReportOpen && t(TEXTS[tab].hint)}
      chapterLabels={chapterLabels}
      t={t}
      {...rest}
    />
  );
}

/**
 * The one height given to useLinesInView for all rows. It has to agree with the height at which
 * the row style draws them, or the slice and the scroll position drift apart.
 */
const ROW_PX = 26;

interface ReportColumnsProps extends ReportsProps {
  labelOf: (meta: DeconReportMeta) => string;
  /** Stands in the place of the text while none is open. */
  hint?: ReactNode;
}

/** The reports of a kind, and the one that is read beside them. There may be one for each of 3,000 chapters. */
export function ReportColumns({ jobId, metas, labelOf, hint, chapterLabels, t }: ReportColumnsProps) {
  const openKey = useAppStore((state) => state.deconReportContentKey);
  // Rows from first up to, but not including, end are drawn: 100 and 140 give 40 rows. The padding
  // goes on the element around them, which also carries the ref.
  const { list, first, end, paddingBlock } = useLinesInView(metas.length, ROW_PX);
  return (
    <div className={styles.columns}>
      <div className={styles.list}>
        <div ref={list} style={{ paddingBlock }}>
          {metas.slice(first, end).map((meta) => {
            // Must be built just as the store builds deconReportContentKey, for example
            // "chapter_review:7". Otherwise no row is marked as the current one.
            const key = `${meta.kind}:${meta.unit}`;
            const label = labelOf(meta);
            return (
              <Row
                key={key}
                as="button"
                className={styles.row}
                name={label}
                title={label}
                aria-current={key === openKey}
                onClick={() => void openReport(jobId, meta)}
              />
            );
          })}
        </div>
      </div>
      <div className={styles.report}>
        {hint && <p className={styles.faint}>{hint}</p>}
        <ReportBody chapterLabels={chapterLabels} t={t} />
      </div>
    </div>
  );
}

function ReportBody({ chapterLabels, t }: Pick<ReportsProps, "chapterLabels" | "t">) {
  const isLoading = useAppStore((state) => state.deconReportContentLoading);
  const report = useAppStore((state) => state.deconReportContent);
  const contentMd = report?.contentMd ?? "";
  // Hooks have to run in the same order on every render, so this stands before the early returns,
  // and a missing report is rendered as an empty text.
  const html = useMemo(() => renderMarkdown(contentMd), [contentMd]);
  // Asked before the report itself, so that a text left from the previous report does not show
  // while the next one loads.
  if (isLoading) return <p className={styles.faint}>{t("decon.output.loading")}</p>;
  if (!report) return null;
  return (
    <>
      {report.anchors.length > 0 && (
        <section className={styles.anchors}>
          <h4>{t("decon.output.anchorsTitle")}</h4>
          <ul>
            {report.anchors.map(({ chapterIndex, paraStart: start, paraEnd: end }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read, and may hold a passage twice
              <li key={at}>
                {t("decon.output.anchorRow", {
                  chapter: deconUnitLabelText(deconChapterUnitLabel(chapterIndex, chapterLabels), t),
                  start,
                  end,
                })}
              </li>
            ))}
          </ul>
        </section>
      )}
      <MarkdownBlock html={html} />
    </>
  );
}
