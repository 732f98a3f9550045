/*
 * Draws the findings of one rule: a heading with their number, an optional verdict and advice,
 * then a button for each finding. The parent does the grouping and supplies the chapter names, so
 * these components hold no state. A click on a finding passes it with the store to `openIssue`.
 */
import type { LintIssue, LintLevel, LintVerdict } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import styles from "./lint-panel.module.css";
import { type IssueGroup, withVisibleBreaks } from "./lint-view";
import { openIssue } from "./open-issue";

const LEVEL_COLORS: Readonly<Record<LintLevel, string>> = {
  high: "var(--danger)",
  medium: "var(--warning)",
  low: "var(--ink-faint)",
};
const LEVEL_LABELS: Readonly<Record<LintLevel, string>> = {
  high: "lint.severityHigh",
  medium: "lint.severityMedium",
  low: "lint.severityLow",
};

interface IssueGroupSectionProps {
  group: IssueGroup;
  /** What to do about them. */
  advice: string | undefined;
  /**
   * Undefined where the rule has not been judged, or the judgement could not be had; the heading
   * then has no badge.
   */
  verdict: LintVerdict | undefined;
  chapterName: (chapterId: string) => string;
  hasFile: (chapterId: string) => boolean;
  t: Lookup;
}

/** What one rule has found. */
export function IssueGroupSection({ group, advice, verdict, chapterName, hasFile, t }: IssueGroupSectionProps) {
  // Rows are keyed by chapter and range without the rule, so the keys are meant to be unique
  // within one group and not across groups.
  const { title, issues } = group;
  return (
    <section className={styles.group}>
      <h4>
        <span className={styles.title}>{title}</span>
        <span className={styles.faint}>{t("lint.groupCount", { n: issues.length })}</span>
        {verdict && <VerdictBadge verdict={verdict} t={t} />}
      </h4>
      {advice && <p className={styles.advice}>{advice}</p>}
      <ul>
        {issues.map((issue) => (
          <li key={`${issue.chapterId}:${issue.line}:${issue.column}:${issue.endLine}:${issue.endColumn}`}>
            <IssueRow issue={issue} chapter={chapterName(issue.chapterId)} canOpen={hasFile(issue.chapterId)} t={t} />
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The tone goes by the exact ratio and the label by the rounded one: 0.5 reads 50 and is marked as
 * danger, while 0.496 also reads 50 but stays plain.
 */
function VerdictBadge({ verdict: { truePositiveRatio, note }, t }: { verdict: LintVerdict; t: Lookup }) {
  return (
    <Tooltip label={note} placement="top" multiline>
      <span>
        <Badge tone={truePositiveRatio >= 0.5 ? "danger" : "plain"}>
          {t("lint.verdictBadge", { ratio: Math.round(truePositiveRatio * 100) })}
        </Badge>
      </span>
    </Tooltip>
  );
}

interface IssueRowProps {
  issue: LintIssue;
  chapter: string;
  /**
   * Sets no more than the `data-opens` attribute for the styles. When false it is turned into
   * undefined, since React would write a false data attribute out as "false". The click calls
   * `openIssue` either way.
   */
  canOpen: boolean;
  t: Lookup;
}

function IssueRow({ issue, chapter, canOpen, t }: IssueRowProps) {
  const { level, line, column, fix, detail, context } = issue;
  // Undefined means there is nothing to suggest, and an empty text means the passage should be
  // deleted. The two must be kept apart, so a plain truth test would lose the deletions.
  const suggestion = fix?.replacements[0];
  return (
    <button
      type="button"
      className={styles.issue}
      data-opens={canOpen || undefined}
      onClick={() => openIssue(useAppStore, issue)}
    >
      <i
        className={styles.dot}
        role="img"
        aria-label={t(LEVEL_LABELS[level])}
        style={{ background: LEVEL_COLORS[level] }}
      />
      <span className={styles.faint}>
        {t("lint.locate", { chapter, line })}:{column}
      </span>
      {suggestion !== undefined && (
        <span className={styles.suggestion}>
          {suggestion === ""
            ? t("lint.suggestDelete")
            : t("lint.suggestReplace", { text: withVisibleBreaks(suggestion) })}
        </span>
      )}
      {detail && <span className={styles.detail}>{detail}</span>}
      <span className={styles.context}>
        {withVisibleBreaks(context.before)}
        <mark>{withVisibleBreaks(context.current)}</mark>
        {withVisibleBreaks(context.after)}
      </span>
    </button>
  );
}
