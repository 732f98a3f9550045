import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";
import { isNeverText } from "../../project-files/file-kinds";
import type { AppStore } from "../app-store";
import { stillOpen } from "../project/still-open";
import { flushPendingEditorContent } from "./editor-flush";
import { type FileTab, isUnsaved, textToReplace } from "./file-tab";

/** What another program has written over or taken away goes to the history, unless others have it too. */
export const keepFormerText = (desktop: BrimelDesktop, { path, savedContent }: FileTab): void =>
  keepText(desktop, path, savedContent);

/** So does what the author gives up unsaved: a button is pressed by mistake, and noticed the next day. */
export function keepGivenUpText(desktop: BrimelDesktop, tab: FileTab): void {
  if (isUnsaved(tab) && tab.content.trim() !== "") keepText(desktop, tab.path, tab.content, true);
}

/** And so does what others have put into the file, before the author's own text replaces it. */
export function keepOthersText(desktop: BrimelDesktop, { path, othersText }: FileTab): void {
  if (othersText?.trim()) keepText(desktop, path, othersText, true);
}

function keepText(desktop: BrimelDesktop, path: string, text: string, isTyped = false): void {
  desktop
    .keepFormerText(path, text, isTyped)
    .catch((error) => console.warn(`[file-tabs] the former text of "${path}" was not kept:`, errorMessage(error)));
}

/** Brings the tab of a file that somebody else changed in step with the disk. What the author typed there stays. */
export async function reconcileTab(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
  isByAgent = false,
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
    let isGone = false;
    try {
      diskText = await desktop.readFile(path);
      if (diskText === null) isGone = !(await desktop.pathExists(path));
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
    if (diskText !== null) getState().reconcileExternalFile(path, diskText, asked.savedContent, isByAgent);
    // A tab may be there before its file.
    else if (isGone && textToReplace(tab) !== "") {
      keepFormerText(desktop, tab);
      if (isUnsaved(tab)) getState().markExternalChange(path, "deleted");
    }
    return;
  }
}
