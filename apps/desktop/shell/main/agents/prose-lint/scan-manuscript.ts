import { decodeFileToUtf8, getLintEngine, getRulesetsRoot, readRegularFile } from "@tessary/desktop-agent";
import {
  errorMessage,
  type LintChapterFile,
  type LintFullReport,
  type LintScanReply,
  type LintSkippedChapter,
} from "@tessary/shared-contracts";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { enumerateChapterFiles } from "./chapter-files";
import { aggregateFullReport, persistFullReport } from "./full-report";
import { type LintedChapter, lintChapterJob } from "./lint-jobs";
import {
  ENGINE_UNAVAILABLE,
  loadDocument,
  type ManuscriptNeeds,
  namedProject,
  refuse,
  refusePath,
} from "./open-manuscript";

/** Lints every chapter, and keeps the report beside the project. */
export async function scanManuscript(needs: ManuscriptNeeds, input: unknown): Promise<LintScanReply> {
  const projectPath = namedProject(input);
  if (typeof projectPath !== "string") return projectPath;
  const rejection = refusePath(needs, projectPath);
  if (rejection) return rejection;
  const loaded = await loadDocument(needs, projectPath, "scan-full");
  if ("error" in loaded) return loaded;
  if (!loaded.document) {
    return refuse("project-not-found", `project.yaml at ${projectPath} could not be loaded (corrupt or missing)`);
  }
  if (!(await getLintEngine())) return ENGINE_UNAVAILABLE;

  const { log } = needs;
  const { chapters: chapterFiles, skipped } = await enumerateChapterFiles(projectPath, loaded.document, log);
  const outcomes: (LintedChapter | LintSkippedChapter["reason"])[] = [];
  const waiting = chapterFiles.entries();
  const lintWaiting = async () => {
    for (const [place, file] of waiting) outcomes[place] = await lintChapter(needs, projectPath, file);
  };
  // One for each thread. Whoever else needs a thread gets it between two chapters.
  await Promise.all([lintWaiting(), lintWaiting()]);
  const linted: LintedChapter[] = [];
  for (const [place, { chapterId }] of chapterFiles.entries()) {
    const outcome = outcomes[place];
    if (typeof outcome === "object") linted.push(outcome);
    else if (outcome) skipped.push({ chapterId, reason: outcome });
  }
  const report = aggregateFullReport(linted.map((chapter) => chapter.report));
  const fixPatches = linted.flatMap((chapter) => chapter.fixPatches);
  await keepReport(needs, projectPath, report);
  const { chapters, high } = report.stats;
  log.info(
    { projectPath, chapters, high, fixPatches: fixPatches.length, skipped: skipped.length },
    "lintIpc scan-full: scan completed",
  );
  return { ok: true, report, chapterFiles, fixPatches, skipped };
}

async function lintChapter(
  { textThreads, log }: ManuscriptNeeds,
  projectPath: string,
  { chapterId, filePath }: LintChapterFile,
): Promise<LintedChapter | LintSkippedChapter["reason"]> {
  let text: string;
  try {
    text = decodeFileToUtf8(await readRegularFile(filePath));
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ projectPath, chapterId, filePath, err }, "lintIpc scan-full: chapter prose unreadable → skip");
    return "unreadable";
  }
  try {
    return await textThreads.run(lintChapterJob, { rulesetsRoot: getRulesetsRoot(), chapterId, filePath, text });
  } catch (error) {
    const err = errorMessage(error);
    log.warn(
      { projectPath, chapterId, err },
      "lintIpc scan-full: chapter scan threw → skip chapter (prior chapters kept)",
    );
    return "scan-failed";
  }
}

async function keepReport({ log }: ManuscriptNeeds, projectPath: string, report: LintFullReport): Promise<void> {
  try {
    await withProjectLock(projectPath, () => persistFullReport(projectPath, report));
  } catch (error) {
    log.warn(
      { projectPath, err: errorMessage(error) },
      "lintIpc scan-full: full-report persist failed (report still returned; rescan rebuilds)",
    );
  }
}
