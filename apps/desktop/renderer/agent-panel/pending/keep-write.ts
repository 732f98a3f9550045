import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import { baseName } from "../../store/project/project-paths";
import type { ChapterDiff } from "../records";
import type { AcceptOutcome } from "./apply-passage";
import { findOpenFileByPath, writtenFile } from "./target-file";
import { readText, type TextFiles, writeText } from "./text-files";

/**
 * The author accepts what a tool has written. The file keeps what it holds now, edits since then included; only a write
 * that was taken back meanwhile is made again. Then the file is shown.
 */
export async function keepWrite(files: TextFiles, diff: ChapterDiff): Promise<AcceptOutcome> {
  const { get } = files;
  const path = writtenFile(get(), diff);
  if (!path) return "done";
  const onDisk = await readText(files, path);
  if (onDisk === undefined) return "unreadable";

  const isTakenBack = onDisk === null || (onDisk === diff.previousContent && onDisk !== diff.content);
  if (isTakenBack && !(await writeText(files, path, diff.content))) return "unsaved";

  const text = isTakenBack ? diff.content : onDisk;
  flushPendingEditorContent();
  const tab = findOpenFileByPath(get(), path);
  if (tab) get().reconcileExternalFile(tab.path, text, tab.savedContent);
  else get().openFile(path, baseName(path), text);
  return "done";
}
