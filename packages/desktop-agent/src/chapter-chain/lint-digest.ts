/*
 * Turns a stored lint report of unknown shape into a short text for the author. readLintReport
 * reduces the artifact to known fields, and formatLintReportDigest picks a fixed sentence or a
 * headline with the gravest hits.
 */
import { isFilledText, recordOf, recordsIn, textIn } from "@tessary/shared-contracts";

export const LINT_DIGEST_ISSUE_CAP = 5;

interface LintReportForDigest {
  degraded?: true;
  summary: { total: number; high: number; medium: number; low: number };
  issues: { level: unknown; title: unknown; match: unknown; detail: unknown }[];
}

export function readLintReport(artifact: unknown): LintReportForDigest | undefined {
  const report = recordOf(artifact);
  const summary = recordOf(report?.summary);
  if (!report || !summary) return undefined;
  // A count that is missing or not a finite number becomes 0; the string "3" does too.
  const count = (level: string) => (Number.isFinite(summary[level]) ? Number(summary[level]) : 0);
  return {
    ...(report.degraded === true && { degraded: true }),
    summary: { total: count("total"), high: count("high"), medium: count("medium"), low: count("low") },
    issues: recordsIn(report.issues).map(({ level, title, match, detail }) => ({ level, title, match, detail })),
  };
}

/** What the lint has left in the final text, for the author; empty when there is no report. */
export function formatLintReportDigest(artifact: unknown): string {
  const report = readLintReport(artifact);
  if (!report) return "";
  // Has to come before the check for 0: an unscanned chapter also has a total of 0 and would be
  // reported as clean.
  if (report.degraded) return "lint 引擎缺位（rulesets 装载失败）——本章无去味终态扫描。";
  const { total, high, medium, low } = report.summary;
  if (total === 0) return "去味终态：0 命中（干净）。";

  const grave = report.issues.filter(({ level }) => level === "high" || level === "medium");
  const lines = grave.slice(0, LINT_DIGEST_ISSUE_CAP).map(({ level, title, match, detail }) => {
    const addition = isFilledText(detail) ? `（${detail}）` : "";
    return `  · [${level}] ${textIn(title)}："${textIn(match)}"${addition}`.trimEnd();
  });
  // Counts come from the summary, not the list: 4 high and 3 medium give five lines and a closing
  // one that names 7.
  if (high + medium > LINT_DIGEST_ISSUE_CAP) lines.push(`  · ……等 high/medium 共 ${high + medium} 条。`);
  return [`去味终态：${total} 条命中（high ${high} / medium ${medium} / low ${low}）。`, ...lines].join("\n");
}
