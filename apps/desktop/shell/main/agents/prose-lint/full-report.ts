/*
 * Adds up lint counts and writes the report of a whole manuscript piece by piece. The chapter
 * texts arrive already serialised and indented by textOfChapters, and persistFullReport sets the
 * opening, the commas and the closing fields around them, so the file reads as JSON.stringify with
 * two spaces would give it.
 */
import { join } from "node:path";
import { atomicWriteParts, makeHiddenFolder } from "@tessary/desktop-agent";
import type { LintChapterReport, LintFullReport, LintFullStats } from "@tessary/shared-contracts";

export const lintFullReportPath = (projectPath: string): string =>
  join(projectPath, ".brimel", "lint", "full-report.json");

export function countFindings(chapters: readonly LintChapterReport[]): LintFullStats {
  return addStats(
    chapters.map(({ summary: { visibleChars: _, ...counts }, densityIssues }) => ({
      ...counts,
      chapters: 1,
      densityIssues: densityIssues.length,
    })),
  );
}

export function addStats(parts: readonly LintFullStats[]): LintFullStats {
  const sum = { chapters: 0, total: 0, high: 0, medium: 0, low: 0, densityIssues: 0 };
  for (const part of parts) for (const name of Object.keys(sum) as (keyof LintFullStats)[]) sum[name] += part[name];
  return sum;
}

/**
 * The report of a long novel has tens of megabytes, so its chapters come as texts, each from `textOfChapters`. The caller
 * holds the project's lock.
 */
export async function persistFullReport(
  projectPath: string,
  { generatedAt, stats }: Omit<LintFullReport, "chapters">,
  chapterTexts: Iterable<string | Uint8Array>,
): Promise<void> {
  makeHiddenFolder(projectPath, "lint");
  await atomicWriteParts(lintFullReportPath(projectPath), reportText());

  function* reportText(): Generator<string | Uint8Array> {
    // Until a text has been written this holds the report's opening, afterwards a comma. If it is
    // still the opening at the end, the list closes at once as `[]`.
    let separator = '{\n  "chapters": [';
    for (const text of chapterTexts) {
      // An empty text would leave a stray comma and break the JSON.
      if (text.length === 0) continue;
      yield separator;
      yield text;
      separator = ",";
    }
    // The slice drops the `{`, since these fields continue an object that is already open.
    const end = `],${JSON.stringify({ generatedAt, stats }, null, 2).slice(1)}`;
    yield separator === "," ? `\n  ${end}` : separator + end;
  }
}

/** As they stand within the report. */
export function textOfChapters(chapters: readonly LintChapterReport[]): string {
  return chapters.map((chapter) => `\n    ${JSON.stringify(chapter, null, 2).replaceAll("\n", "\n    ")}`).join();
}
