import { join } from "node:path";
import { atomicWriteParts, makeHiddenFolder } from "@tessary/desktop-agent";
import type { LintChapterReport, LintFullReport } from "@tessary/shared-contracts";

export const lintFullReportPath = (projectPath: string): string =>
  join(projectPath, ".brimel", "lint", "full-report.json");

export function aggregateFullReport(
  chapters: LintChapterReport[],
  generatedAt = new Date().toISOString(),
): LintFullReport {
  const stats = { chapters: chapters.length, total: 0, high: 0, medium: 0, low: 0, densityIssues: 0 };
  for (const { summary, densityIssues } of chapters) {
    for (const count of ["total", "high", "medium", "low"] as const) stats[count] += summary[count];
    stats.densityIssues += densityIssues.length;
  }
  return { chapters, generatedAt, stats };
}

/** The caller holds the project's lock. */
export async function persistFullReport(projectPath: string, report: LintFullReport): Promise<void> {
  makeHiddenFolder(projectPath, "lint");
  await atomicWriteParts(lintFullReportPath(projectPath), textOf(report));
}

/** Chapter by chapter: the report of a long novel has tens of megabytes. */
function* textOf({ chapters, generatedAt, stats }: LintFullReport): Generator<string> {
  yield '{\n  "chapters": [';
  for (const [at, chapter] of chapters.entries()) {
    const text = JSON.stringify(chapter, null, 2).replaceAll("\n", "\n    ");
    yield `${at > 0 ? "," : ""}\n    ${text}`;
  }
  yield `${chapters.length > 0 ? "\n  " : ""}],${JSON.stringify({ generatedAt, stats }, null, 2).slice(1)}`;
}
