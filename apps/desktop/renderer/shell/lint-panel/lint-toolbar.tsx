/*
 * Draws the bar above the report: buttons to scan and to have the findings judged, a filter by
 * level, and notes on the age and quality of the results. The buttons start actions of the store,
 * whose flags then come back as the busy state and a different label. Judging needs a report, so a
 * scan has to come first. The level chosen here is read from the store by the report as well.
 */
import { Button } from "../../kit/button";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import type { LintSlice } from "../../store/prose-lint/lint-slice";
import { useAppStore } from "../../store/use-app-store";
import { formatTime } from "../bottom-panel/format-time";
import styles from "./lint-panel.module.css";
import type { ReportView } from "./lint-view";

/**
 * In the order of the buttons. Apart from "all", each key must be a level, as it is also used to
 * look up the count.
 */
const SEVERITIES = [
  { key: "all", label: "lint.severityAll" },
  { key: "high", label: "lint.severityHigh" },
  { key: "medium", label: "lint.severityMedium" },
  { key: "low", label: "lint.severityLow" },
] as const;

interface LintToolbarProps {
  /** None before the first scan. */
  levelCounts: ReportView["levelCounts"] | undefined;
  t: Lookup;
}

export function LintToolbar({ levelCounts, t }: LintToolbarProps) {
  const locale = useAppStore((state) => state.resolvedLocale);
  const hasProject = useAppStore((state) => state.currentProject !== null);
  const report = useAppStore((state) => state.lintReport);
  const judgement = useAppStore((state) => state.lintClassifyResult);
  const isScanning = useAppStore((state) => state.lintScanning);
  const isJudging = useAppStore((state) => state.lintClassifying);
  // The selector returns a translation key or undefined, not an object, so the bar is drawn again
  // for it only when the reason itself changes. The same value disables the button and explains
  // why in the tooltip.
  const disabledReason = useAppStore(whyNotJudged);
  const { runLintScan, runLintClassify } = useAppStore.getState();
  return (
    <div className={styles.toolbar}>
      <Button small busy={isScanning} disabled={!hasProject} onClick={runLintScan}>
        {t(isScanning ? "lint.scanning" : "lint.scan")}
      </Button>
      <Tooltip label={disabledReason && t(disabledReason)} placement="top">
        <Button
          small
          busy={isJudging}
          disabled={disabledReason !== undefined}
          focusableWhenDisabled
          onClick={runLintClassify}
        >
          {t(isJudging ? "lint.classifying" : "lint.classify")}
        </Button>
      </Tooltip>
      <SeverityFilter levelCounts={levelCounts} t={t} />
      {report && <span>{t("lint.reportAt", { time: formatTime(report.generatedAt, locale) })}</span>}
      {judgement?.degraded && <span className={styles.doubtful}>{t("lint.degraded")}</span>}
      {judgement?.partial && <span className={styles.doubtful}>{t("lint.classifyPartial")}</span>}
    </div>
  );
}

/** A probe that has not answered yet does not stand in the way. */
const whyNotJudged = ({ lintReport, lintModelAvailable }: LintSlice): string | undefined => {
  // The missing report is named first, even if there is no model either, because the scan is the
  // earlier step.
  if (!lintReport) return "lint.classifyDisabledNoReport";
  // Compared with false on purpose: a plain negation would also block the button while the answer
  // is still out.
  return lintModelAvailable === false ? "lint.classifyDisabledNoModel" : undefined;
};

function SeverityFilter({ levelCounts, t }: LintToolbarProps) {
  const filter = useAppStore((state) => state.lintSeverityFilter);
  const setLintSeverityFilter = useAppStore((state) => state.setLintSeverityFilter);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look and a layout of its own
    <div role="group" aria-label={t("lint.severityAll")} className={styles.severities}>
      {SEVERITIES.map(({ key, label }) => {
        // A level without findings cannot be chosen. With counts of 1 high, 0 medium and 301 low,
        // only the medium button is inert; before the first scan there are no counts and all three
        // levels are. The counts are those of the whole report, so choosing one level does not
        // disable the others.
        const isInert = key !== "all" && !levelCounts?.[key];
        return (
          <Tooltip key={key} label={isInert && t("lint.severityEmpty")} placement="top">
            <Button
              quiet
              small
              aria-pressed={filter === key}
              disabled={isInert}
              focusableWhenDisabled
              onClick={() => setLintSeverityFilter(key)}
            >
              {t(label)}
            </Button>
          </Tooltip>
        );
      })}
    </div>
  );
}
