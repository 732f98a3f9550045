/*
 * Finds the prose file of each chapter through its first section. A chapter without sections, with
 * a path outside the project or with no file yet goes to the skipped list with its reason. The
 * loop pauses at intervals so that a long novel does not hold up the event loop.
 */
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { LintChapterFile, LintSkippedChapter, ProjectDocument } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { isSafePath } from "../../ground/path-safety/containment";

export interface ManuscriptFiles {
  chapters: LintChapterFile[];
  skipped: LintSkippedChapter[];
}

/** Looking for links takes a while for each file. */
const CHAPTERS_PER_TURN = 200;

/** The files that hold the chapters' prose, in the order of the document. */
export async function enumerateChapterFiles(
  projectPath: string,
  { novel }: Pick<ProjectDocument, "novel">,
  log: Logger,
): Promise<ManuscriptFiles> {
  const projectDir = resolve(projectPath);
  const chapters: LintChapterFile[] = [];
  const skipped: LintSkippedChapter[] = [];
  for (const [at, { id: chapterId, title, sections }] of (novel?.chapters ?? []).entries()) {
    // Pauses before the 200th chapter, the 400th and so on; a novel of 199 chapters runs through
    // without a pause.
    if (at % CHAPTERS_PER_TURN === CHAPTERS_PER_TURN - 1) await nextTurn();
    const skip = (reason: LintSkippedChapter["reason"], note?: string) =>
      void skipped.push({ chapterId, reason, ...(note && { note }) });
    const [first, ...others] = sections;
    if (!first) {
      skip("no-content-file");
      continue;
    }
    const filePath = resolve(projectDir, first.content_file);
    // Comes before existsSync, so that a path leading out of the project is not looked up there.
    if (!isInside(projectDir, filePath)) {
      const contentFile = first.content_file;
      log.warn({ projectPath, contentFile, chapterId }, "lintIpc: content_file escapes project dir → skip chapter");
      skip("escapes-project-dir");
      continue;
    }
    if (!existsSync(filePath)) {
      skip("not-landed");
      continue;
    }
    if (others.length > 0) {
      log.warn(
        { projectPath, chapterId },
        "lintIpc: multi-section chapter → scanning sections[0] only (batch precedent; extras recorded as skipped)",
      );
      // No continue follows, so the chapter stands in both lists: three sections give a note about
      // 2 extra ones, while the first is still scanned.
      skip("multi-section", `${others.length} extra section(s) with content_file not scanned`);
    }
    chapters.push({ chapterId, title, filePath });
  }
  return { chapters, skipped };
}

function isInside(projectDir: string, file: string): boolean {
  try {
    return isSafePath(projectDir, file);
  } catch {
    // A path that no system takes leads nowhere in the project.
    return false;
  }
}
