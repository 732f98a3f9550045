import type { AppState } from "../../store/app-store";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import type { ChapterDiff, PendingDiff } from "../records";
import { findOpenFileByPath, writtenFile } from "./target-file";
import { deleteFile, keepText, readText, type TextFiles, writeText, writeThroughTab } from "./text-files";

/** Puts back what the file held before a rejected write. False when it could not be put back. */
export async function restoreRejectedWrite(files: TextFiles, diff: ChapterDiff): Promise<boolean> {
  const path = writtenFile(files.get(), diff);
  if (!path || diff.existedBefore === undefined) return true;
  if (!diff.existedBefore) {
    if (!(await deleteFile(files, path))) return false;
    files.get().closeFilesUnder(path);
    return true;
  }
  const text = diff.previousContent ?? "";
  flushPendingEditorContent();
  const tab = findOpenFileByPath(files.get(), path);
  // A tab in conflict holds text of the author's from before the write, which stays.
  const isInTab = tab && !tab.externalState;
  const now = isInTab ? tab.content : await readText(files, path);
  // The author has written on since, and means the agent's words alone.
  if (now && now !== diff.content) await keepText(files, path, now);
  return isInTab ? writeThroughTab(files, tab, text) : writeText(files, path, text);
}

type PendingDiffs = AppState["pendingDiffsBySession"];

/**
 * Hands the text from before a rejected write to the pending one that has replaced it, so that rejecting that one too
 * brings back the right text. Undefined when no newer write of the file is pending.
 */
export function handOverToNewerWrite(
  state: Pick<AppState, "currentProject" | "novelChapters" | "pendingDiffsBySession">,
  sessionId: string,
  rejected: ChapterDiff,
): PendingDiffs | undefined {
  const file = writtenFile(state, rejected);
  if (!file) return undefined;
  for (const [id, diffs] of Object.entries(state.pendingDiffsBySession)) {
    const place = diffs.indexOf(rejected);
    // Lists of other conversations do not tell what came first, the texts do.
    const newer = diffs.find(
      (diff, at): diff is ChapterDiff =>
        diff.kind === "chapter" &&
        writtenFile(state, diff) === file &&
        (id === sessionId ? at > place : diff.previousContent === rejected.content),
    );
    if (!newer) continue;
    const { existedBefore = newer.existedBefore, previousContent } = rejected;
    const before = rejected.existedBefore === undefined ? newer.previousContent : previousContent;
    const changed: PendingDiff = { ...newer, existedBefore, previousContent: before };
    return { ...state.pendingDiffsBySession, [id]: diffs.map((diff) => (diff === newer ? changed : diff)) };
  }
  return undefined;
}
