import { isNeverText } from "../../project-files/file-kinds";
import type { AppStore } from "../../store/app-store";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import { isUnsaved } from "../../store/file-tabs/file-tab";
import { stillOpen } from "../../store/project/still-open";

/** Brings the tab of a file that somebody else changed in step with the disk. What the author typed there stays. */
export async function reconcileTab(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
): Promise<void> {
  const isStillOpen = stillOpen(getState);
  if (isNeverText(path)) return;
  const textTab = () => {
    // An editor holds typed text back for a moment, and its tab looks untouched.
    flushPendingEditorContent();
    return getState().openFiles.find((tab) => tab.path === path && tab.kind === "text");
  };

  for (let asked = textTab(); asked; ) {
    let diskText: string | null;
    try {
      diskText = await desktop.readFile(path);
    } catch {
      return; // Refused: nothing is known of the file.
    }
    const tab = isStillOpen() ? textTab() : undefined;
    if (tab?.id !== asked.id) return;
    if (tab.savedContent !== asked.savedContent) {
      // Saved while it was being read: the text may be the one from before.
      asked = tab;
      continue;
    }
    if (diskText !== null) getState().reconcileExternalFile(path, diskText, asked.savedContent);
    else if (isUnsaved(tab)) getState().markExternalChange(path, "deleted");
    return;
  }
}
