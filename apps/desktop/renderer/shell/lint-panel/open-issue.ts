/*
 * Finds the file listed for a finding's chapter, reads its text, then has the store open it with
 * the finding's place to reveal. The read takes time, so its result counts only while the check
 * set up before it still holds.
 */
import type { LintIssue } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { readTabText } from "../../store/file-tabs/read-tabs";
import { baseName, normalizePath } from "../../store/project/project-paths";
import { stillOpen } from "../../store/project/still-open";
import { useToastStore } from "../../store/toasts";

/** Shows a finding in its chapter. Nothing happens for a chapter whose file the scan did not name. */
export async function openIssue(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  { chapterId, line, column, match }: LintIssue,
): Promise<void> {
  const file = getState().lintChapterFiles.find((chapter) => chapter.chapterId === chapterId);
  if (!file) return;
  const isStillOpen = stillOpen(getState);
  const path = normalizePath(file.filePath);
  const text = await readTabText(desktop, path);
  if (!isStillOpen()) return;
  // Only null counts as a failed read. An empty chapter gives "" and opens like any other.
  if (text === null) {
    useToastStore.getState().showToast(translate(getState().resolvedLocale, "lint.openFailed"), "error");
    return;
  }
  getState().openFile(path, baseName(path) || path, text, { reveal: { line, column, text: match } });
}
