/*
 * Shows the whole lint report: the toolbar, the findings by rule, the density findings and the
 * fixes with their confirmation. The raw results lie in the store; this code derives from them
 * what each part draws, using the functions of `lint-view`. Findings run through a fixed order:
 * flattened from the chapters, filtered by level, then cut and grouped. Ticks and the level filter
 * are kept in the store too, so the toolbar and the lists agree without passing them to each
 * other.
 */
import { useEffect, useMemo } from "react";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { ConfirmFixes } from "./confirm-fixes";
import { LinesInView } from "./lines-in-view";
import { LintFixes } from "./lint-fixes";
import { IssueGroupSection } from "./lint-issues";
import styles from "./lint-panel.module.css";
import { LintToolbar } from "./lint-toolbar";
import {
  chapterNames,
  groupByRule,
  MAX_RENDERED_ISSUES,
  ofLevel,
  patchesByChapter,
  type ReportView,
  summarizeSkipped,
  verdictsByRule,
  viewOfReport,
  withAdvice,
} from "./lint-view";

/** Finds worn-out phrases in the whole manuscript, and mends what needs no thought. */
export function LintPanel({ t }: { t: Lookup }) {
  useModelProbe();
  const report = useAppStore((state) => state.lintReport);
  const hasProject = useAppStore((state) => state.currentProject !== null);
  // Null until there is a report, which leaves the toolbar without counts and puts a hint in place
  // of the report.
  const view = useMemo(() => report && viewOfReport(report), [report]);
  return (
    <section className={styles.panel} aria-label={t("bottomPanel.lint")}>
      <LintToolbar levelCounts={view?.levelCounts} t={t} />
      {view ? (
        <LintReport view={view} t={t} />
      ) : (
        <p className={styles.empty}>{t(hasProject ? "lint.emptyReport" : "lint.noProject")}</p>
      )}
    </section>
  );
}

/** A model may have been set up meanwhile, here or in another program. */
function useModelProbe() {
  const probeLintModel = useAppStore((state) => state.probeLintModel);
  // Asks once when the panel appears and again whenever the window regains focus. The same
  // function must be given to both listener calls, or the old listener would stay behind after the
  // panel is gone.
  useEffect(() => {
    void probeLintModel();
    window.addEventListener("focus", probeLintModel);
    return () => window.removeEventListener("focus", probeLintModel);
  }, [probeLintModel]);
}

function LintReport({ view, t }: { view: ReportView; t: Lookup }) {
  const files = useAppStore((state) => state.lintChapterFiles);
  const skipped = useAppStore((state) => state.lintSkipped);
  const fixPatches = useAppStore((state) => state.lintFixPatches);
  const rules = useAppStore((state) => state.lintRules);
  const judgement = useAppStore((state) => state.lintClassifyResult);
  const filter = useAppStore((state) => state.lintSeverityFilter);
  const selectedIds = useAppStore((state) => state.lintSelectedChapterIds);

  const chapterName = useMemo(() => chapterNames(files), [files]);
  // A set, because each finding that is drawn asks whether its chapter has a file.
  const idsWithFile = useMemo(() => new Set(files.map(({ chapterId }) => chapterId)), [files]);
  const verdicts = useMemo(() => verdictsByRule(judgement), [judgement]);
  // The filter comes before the cut in `groupByRule`, so a single level gets up to 300 findings of
  // its own. The heading below counts `issues` and not the groups, and so includes those that were
  // cut.
  const issues = useMemo(() => ofLevel(view.issues, filter), [view, filter]);
  const groups = useMemo(() => groupByRule(issues), [issues]);
  const chapters = useMemo(() => patchesByChapter(fixPatches), [fixPatches]);
  // Filters `chapters` instead of building new entries, because `LintFixes` compares by identity.
  // The order stays that of the list, whatever the order of the ticks, and a ticked id that has no
  // patches drops out.
  const selected = useMemo(() => {
    const ids = new Set(selectedIds);
    return chapters.filter(({ chapterId }) => ids.has(chapterId));
  }, [chapters, selectedIds]);
  // These two come straight from the view: the level filter does not touch them.
  const { densityIssues, degradedChapterIds } = view;
  // Advice becomes a plain string after its finding, so that each line keeps the one height that
  // `LinesInView` counts with. The heading counts `densityIssues`, since this list may be up to
  // twice as long.
  const densityLines = useMemo(() => withAdvice(densityIssues, rules), [densityIssues, rules]);

  return (
    <div className={styles.report}>
      {skipped.length > 0 && (
        <p className={styles.doubtful}>
          {t("lint.skippedSummary", { n: skipped.length, reasons: summarizeSkipped(skipped, t) })}
        </p>
      )}
      {degradedChapterIds.length > 0 && (
        <p className={styles.doubtful}>
          {t("lint.degradedChapters", {
            n: degradedChapterIds.length,
            chapters: degradedChapterIds.map(chapterName).join(t("common.listSeparator")),
          })}
        </p>
      )}

      <h3>{t("lint.issuesTitle", { n: issues.length })}</h3>
      {groups.map((group) => (
        <IssueGroupSection
          key={group.ruleId}
          group={group}
          advice={rules[group.ruleId]?.message}
          verdict={verdicts.get(group.ruleId)}
          chapterName={chapterName}
          hasFile={(chapterId) => idsWithFile.has(chapterId)}
          t={t}
        />
      ))}
      {issues.length > MAX_RENDERED_ISSUES && <p>{t("lint.truncated", { n: issues.length })}</p>}

      {densityIssues.length > 0 && (
        <>
          <h3>{t("lint.densityTitle", { n: densityIssues.length })}</h3>
          <LinesInView lines={densityLines}>
            {(line) =>
              typeof line === "string" ? (
                <span className={styles.advice}>{line}</span>
              ) : (
                <span className={styles.density}>
                  <span>{rules[line.ruleId]?.title}</span>
                  <span>{t("lint.densityRow", { hits: line.hits, perKilo: line.perKilo.toFixed(1) })}</span>
                  <span className={styles.context}>{line.samples[0]}</span>
                </span>
              )
            }
          </LinesInView>
        </>
      )}

      <h3>{t("lint.fixesTitle")}</h3>
      <LintFixes chapters={chapters} selected={selected} chapterName={chapterName} t={t} />
      <ConfirmFixes selected={selected} chapterName={chapterName} t={t} />
    </div>
  );
}
