/*
 * Scans a whole manuscript and answers the page with reports, fixes and skipped chapters. The
 * chapter files are split into lots that both text threads work off, and each lot comes back
 * already encoded, once for the report's file and once for the page. The main process only adds up
 * counts, stores the report under the project's lock and joins the encoded parts into the reply.
 * Failures are kept small: a bad chapter is listed as skipped, and a report that cannot be stored
 * is only logged.
 */
import { getLintEngine, getRulesetsRoot } from "@tessary/desktop-agent";
import { EncodedReply, encodeReply } from "@tessary/desktop-host";
import {
  batchesOf,
  errorMessage,
  type LintChapterFile,
  type LintFullReport,
  type LintScanReply,
  refuse,
} from "@tessary/shared-contracts";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { enumerateChapterFiles } from "./chapter-files";
import { addStats, persistFullReport } from "./full-report";
import { type LintedChapters, lintChaptersJob } from "./lint-jobs";
import { onBothThreads } from "./on-both-threads";
import { ENGINE_UNAVAILABLE, loadDocument, type ManuscriptNeeds, namedProject, refusePath } from "./open-manuscript";

/** Whoever else needs a thread gets it after so many, and the page reads so many at once. */
const CHAPTERS_AT_ONCE = 20;

/** Lints every chapter, and keeps the report beside the project. */
export async function scanManuscript(
  needs: ManuscriptNeeds,
  input: unknown,
): Promise<Extract<LintScanReply, { ok: false }> | EncodedReply> {
  const projectPath = namedProject(input);
  // A string is the path; anything else is the refusal itself.
  if (typeof projectPath !== "string") return projectPath;
  const rejection = refusePath(needs, projectPath);
  if (rejection) return rejection;
  const loaded = await loadDocument(needs, projectPath, "scan-full");
  if ("error" in loaded) return loaded;
  if (!loaded.document) {
    return refuse("project-not-found", `project.yaml at ${projectPath} could not be loaded (corrupt or missing)`);
  }
  // Asked before any chapter is read. Otherwise each lot would fail on its own and every chapter
  // would be reported as a failed scan.
  if (!(await getLintEngine())) return ENGINE_UNAVAILABLE;

  const { log } = needs;
  const { chapters: chapterFiles, skipped } = await enumerateChapterFiles(projectPath, loaded.document, log);
  const linted = await lintAll(needs, projectPath, chapterFiles);
  // The error texts stay behind here; lintLot has already logged them.
  for (const { leftOut } of linted) skipped.push(...leftOut.map(({ chapterId, reason }) => ({ chapterId, reason })));
  const generatedAt = new Date().toISOString();
  const stats = addStats(linted.map((lot) => lot.stats));
  const forFile = linted.map((lot) => lot.forFile);
  await keepReport(needs, projectPath, { generatedAt, stats }, forFile);
  const fixPatches = linted.reduce((sum, lot) => sum + lot.fixPatches, 0);
  log.info(
    { projectPath, chapters: stats.chapters, high: stats.high, fixPatches, skipped: skipped.length },
    "lintIpc scan-full: scan completed",
  );
  // The two long lists are left empty on purpose. Their items exist only in encoded form and are
  // put in at the places named below, so the main process need not decode and encode them again.
  const reply: LintScanReply = {
    ok: true,
    report: { chapters: [], generatedAt, stats },
    chapterFiles,
    fixPatches: [],
    skipped,
    rules: Object.assign({}, ...linted.map((lot) => lot.rules)),
  };
  return new EncodedReply(
    encodeReply(reply),
    linted.flatMap(({ forPage }) => [
      { place: ["report", "chapters"], items: forPage.reports },
      { place: ["fixPatches"], items: forPage.fixPatches },
    ]),
  );
}

/** In the order of the files. */
async function lintAll(
  needs: ManuscriptNeeds,
  projectPath: string,
  files: readonly LintChapterFile[],
): Promise<LintedChapters[]> {
  // With 45 chapters the lots hold 20, 20 and 5. The outcomes keep the order of the lots, so the
  // chapters in the file and in the reply keep the order of the project.
  const lots = batchesOf(files, CHAPTERS_AT_ONCE);
  return (await onBothThreads(lots, (lot) => lintLot(needs, projectPath, lot))).flat();
}

/**
 * Does not throw when the job fails. A failed lot of several chapters is tried again one chapter
 * at a time, and a single chapter that fails is returned as left out. The list has one entry for a
 * lot that went through, and one for each chapter after a retry.
 */
async function lintLot(
  needs: ManuscriptNeeds,
  projectPath: string,
  files: readonly LintChapterFile[],
): Promise<LintedChapters[]> {
  const { textThreads, log } = needs;
  const warn = (chapterId: string | undefined, reason: string, err: string) => {
    const problem =
      reason === "unreadable"
        ? "chapter prose unreadable → skip"
        : "chapter scan threw → skip chapter (prior chapters kept)";
    log.warn({ projectPath, chapterId, err }, `lintIpc scan-full: ${problem}`);
  };
  try {
    const linted = await textThreads.run(lintChaptersJob, { rulesetsRoot: getRulesetsRoot(), files });
    for (const { chapterId, reason, err } of linted.leftOut) warn(chapterId, reason, err);
    return [linted];
  } catch (error) {
    const [file, ...others] = files;
    // A text that takes all of a thread's time or memory must not cost the others their report.
    if (others.length > 0) {
      const each: LintedChapters[][] = [];
      // One after another, so that this lot does not ask for more than one thread at a time. If 1
      // of 20 chapters is at fault, the other 19 still get their reports.
      for (const one of files) each.push(await lintLot(needs, projectPath, [one]));
      return each.flat();
    }
    const err = errorMessage(error);
    const leftOut = file ? [{ chapterId: file.chapterId, reason: "scan-failed" as const, err }] : [];
    warn(file?.chapterId, "scan-failed", err);
    const nothing = { reports: encodeReply([]), fixPatches: encodeReply([]) };
    // Stands in for the chapter's result with zero counts. Its empty text is passed over by
    // persistFullReport, so the stored list stays valid JSON.
    return [{ forFile: new Uint8Array(), forPage: nothing, stats: addStats([]), fixPatches: 0, rules: {}, leftOut }];
  }
}

/**
 * A failure to store ends here in a warning, so the page still gets the scan's result.
 */
async function keepReport(
  { log }: ManuscriptNeeds,
  projectPath: string,
  report: Omit<LintFullReport, "chapters">,
  chapterTexts: readonly Uint8Array[],
): Promise<void> {
  try {
    await withProjectLock(projectPath, () => persistFullReport(projectPath, report, chapterTexts));
  } catch (error) {
    log.warn(
      { projectPath, err: errorMessage(error) },
      "lintIpc scan-full: full-report persist failed (report still returned; rescan rebuilds)",
    );
  }
}
