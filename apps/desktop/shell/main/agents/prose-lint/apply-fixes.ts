/*
 * Mends chapter files on disk and answers with one result for each chapter named. The input passes
 * a row of checks, each of which can end in a refusal, before the project's lock is taken. Under
 * the lock each chapter is read, mended on a text thread and written back, and its new report goes
 * into a shared map. When all chapters are through, that map is merged into the full report. A
 * chapter that fails becomes a note in its own result, and the others go on.
 */
import {
  atomicWriteFileSync,
  decodeFileToUtf8,
  getLintEngine,
  getRulesetsRoot,
  keepChapterReport,
  readRegularFileSync,
} from "@tessary/desktop-agent";
import {
  errorMessage,
  groupByKey,
  type LintChapterFile,
  type LintChapterReport,
  type LintFixReply,
  type LintFixResult,
  lintFixPatchSchema,
  recordOf,
  refuse,
  validationIssues,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { snapshotToLocalHistory } from "../../workspace/local-history/local-history";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { enumerateChapterFiles } from "./chapter-files";
import { countFindings, lintFullReportPath, persistFullReport, textOfChapters } from "./full-report";
import { type MendedChapter, mendChapterJob, readReportJob } from "./lint-jobs";
import { onBothThreads } from "./on-both-threads";
import { ENGINE_UNAVAILABLE, loadDocument, type ManuscriptNeeds, namedProject, refusePath } from "./open-manuscript";

const patchesSchema = z.array(lintFixPatchSchema).min(1);

/**
 * Removes the mechanical faults of the chapters that the patches name. Each text is looked at anew: where its faults stood
 * at the last scan does not count.
 */
export async function applyFixes(needs: ManuscriptNeeds, input: unknown): Promise<LintFixReply> {
  const projectPath = namedProject(input);
  if (typeof projectPath !== "string") return projectPath;
  const patches = patchesSchema.safeParse(recordOf(input)?.patches);
  if (!patches.success) return refuse("invalid-patches", validationIssues(patches.error).join("; "));
  const rejection = refusePath(needs, projectPath);
  if (rejection) return rejection;
  if (!(await getLintEngine())) return ENGINE_UNAVAILABLE;
  const loaded = await loadDocument(needs, projectPath, "apply-fix");
  if ("error" in loaded) return loaded;
  if (!loaded.document) return refuse("project-not-found");

  const { log } = needs;
  const { chapters } = await enumerateChapterFiles(projectPath, loaded.document, log);
  // Chapters that the enumeration skipped are absent here, so a patch for one of them ends as
  // "chapter-not-found".
  const files = new Map(chapters.map((file) => [file.chapterId, file]));
  // Patches for the same chapter fall together: three patches on two chapters give two jobs and
  // two results, and no file is mended by two jobs at once.
  const chosen = groupByKey(patches.data, ({ chapterId }) => chapterId);
  try {
    const results = await withProjectLock(projectPath, async () => {
      const rescanned = new Map<string, LintChapterReport>();
      // The path in the patch only labels the answer for an unknown chapter. What is read and
      // written is the path found through the document.
      const fixed = await onBothThreads([...chosen], async ([chapterId, [{ filePath }]]): Promise<LintFixResult> => {
        const file = files.get(chapterId);
        const outcome = file ? await mendChapter(needs, projectPath, file) : notWritten("chapter-not-found");
        if (outcome.report) rescanned.set(chapterId, outcome.report);
        return { chapterId, filePath: file?.filePath ?? filePath, ...outcome.result };
      });
      // Stays inside the lock, as refreshFullReport requires, and waits for all chapters so that
      // the report is rewritten once.
      if (rescanned.size > 0) await refreshFullReport(needs, projectPath, rescanned);
      return fixed;
    });
    const written = results.filter((result) => result.written).length;
    log.info({ projectPath, results: results.length, written }, "lintIpc apply-fix: fixes applied");
    return { ok: true, results };
  } catch (error) {
    const err = errorMessage(error);
    log.error({ projectPath, err }, "lintIpc apply-fix: failed");
    return refuse("operation-failed", err);
  }
}

/**
 * What became of one chapter: the part of the answer that depends on the mending, and a report
 * only if the new text was written and scanned.
 */
interface Outcome {
  result: Pick<LintFixResult, "changes" | "written" | "note">;
  /** What is left to say of the mended text. */
  report?: LintChapterReport;
}

const notWritten = (note: LintFixResult["note"]): Outcome => ({ result: { changes: 0, written: false, note } });

async function mendChapter(needs: ManuscriptNeeds, projectPath: string, file: LintChapterFile): Promise<Outcome> {
  const { log } = needs;
  const { chapterId, filePath } = file;
  const warn = (error: unknown, message: string) =>
    log.warn({ projectPath, chapterId, err: errorMessage(error) }, `lintIpc apply-fix: ${message}`);
  try {
    const mended = await mendText(needs, file, (error) => warn(error, "chapter prose unreadable → skip"));
    // A string is already the note for the answer, either "unreadable" or "nothing-to-fix".
    if (typeof mended === "string") return notWritten(mended);
    // No await may come between here and the write. mendText has just compared the file with what
    // it mended, and a pause would let a page save a newer text that the write would then replace.
    const { text, changes, rescan } = mended;
    // An error from the history copy also lands in this catch, so the chapter is then left
    // unwritten.
    try {
      // With the text that follows, the history could count this as one more save and make no copy.
      snapshotToLocalHistory(projectPath, filePath);
      atomicWriteFileSync(filePath, text);
    } catch (error) {
      warn(error, "chapter write failed → skip");
      return notWritten("write-failed");
    }
    const result = { changes, written: true };
    // The mended text is on disk by now, so the result still says written; only the report is
    // missing, and the full report keeps its old entry.
    if ("error" in rescan) {
      warn(rescan.error, "rescan failed (full-report entry left stale)");
      return { result };
    }
    keepChapterReport(projectPath, rescan.report);
    return { result, report: rescan.report };
  } catch (error) {
    warn(error, "chapter-level error → skip chapter (prior chapters kept)");
    return notWritten("chapter-error");
  }
}

/** Answers in the same turn of the event loop in which the file still held the text that was mended. */
async function mendText(
  { textThreads }: ManuscriptNeeds,
  { chapterId, filePath }: LintChapterFile,
  warnUnreadable: (error: unknown) => void,
): Promise<MendedChapter | "unreadable" | "nothing-to-fix"> {
  const read = (): Buffer | undefined => {
    try {
      return readRegularFileSync(filePath);
    } catch (error) {
      warnUnreadable(error);
      return undefined;
    }
  };
  let bytes = read();
  // Goes round again when the file changed during the work: the mended text is dropped and the
  // newer bytes are mended instead. A failed read gives undefined, which ends the loop as
  // "unreadable".
  while (bytes) {
    const chapter = { rulesetsRoot: getRulesetsRoot(), chapterId, filePath, text: decodeFileToUtf8(bytes) };
    const mended = await textThreads.run(mendChapterJob, chapter);
    if (!mended) return "nothing-to-fix";
    // Pages save without the project's lock, and what the author has typed meanwhile must not be lost.
    const current = read();
    if (current?.equals(bytes)) return mended;
    bytes = current;
  }
  return "unreadable";
}

/** The report keeps the time of its scan and gains no chapters. The caller holds the project's lock. */
async function refreshFullReport(
  { textThreads, log }: ManuscriptNeeds,
  projectPath: string,
  rescanned: ReadonlyMap<string, LintChapterReport>,
): Promise<void> {
  // A failure here is only logged, because the chapters are written already and their results must
  // still reach the caller.
  try {
    let generatedAt: string | undefined;
    const chapters: LintChapterReport[] = [];
    // The report comes in parts: a string is the time of the scan, a list holds chapters. A
    // rescanned chapter takes the place of its old entry, so the order stays.
    for await (const part of textThreads.answers(readReportJob, lintFullReportPath(projectPath))) {
      if (typeof part === "string") generatedAt = part;
      else chapters.push(...part.map((chapter) => rescanned.get(chapter.chapterId) ?? chapter));
    }
    if (generatedAt === undefined) return;
    // The stats are counted again over old and new entries together, since the mended chapters
    // have changed the sums.
    await persistFullReport(projectPath, { generatedAt, stats: countFindings(chapters) }, textsOf(chapters));
  } catch (error) {
    log.warn(
      { projectPath, err: errorMessage(error) },
      "lintIpc apply-fix: full-report refresh failed (chapter ledgers already written)",
    );
  }
}

/** One by one, since other work goes on after each. */
function* textsOf(chapters: readonly LintChapterReport[]): Generator<string> {
  for (const chapter of chapters) yield textOfChapters([chapter]);
}
