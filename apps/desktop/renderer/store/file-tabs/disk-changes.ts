import type { CreateSlice } from "../create-slice";
import { normalizePath } from "../project/project-paths";
import { DOCUMENT_FILE } from "../project/read-document";
import { flushPendingEditorContent } from "./editor-flush";
import { changeTab, type FileTab, isUnsaved, withDiskText } from "./file-tab";
import type { SessionKeeper } from "./keep-session";
import { readTabText } from "./read-tabs";
import { keepFormerText, keepGivenUpText, keepOthersText } from "./reconcile-tab";
import type { UnsavedCopies } from "./unsaved-copies";

export interface DiskChanges {
  /** Replaces the tab's text, also an unsaved one, by what the file holds. */
  reloadFile(path: string): Promise<void>;
  /**
   * Brings in a file that somebody else changed. `expectedSavedContent` is the tab's `savedContent` from before the file
   * was read: if it is another by now, the tab was saved meanwhile and `diskText` may be the older one.
   */
  reconcileExternalFile(path: string, diskText: string, expectedSavedContent: string, isByAgent?: boolean): void;
  markExternalChange(path: string, state: "changed" | "deleted"): void;
  /** The author's text stays: the next save writes it. */
  keepLocalVersion(path: string): void;
}

export const createDiskChanges =
  (session: SessionKeeper, copies: UnsavedCopies): CreateSlice<DiskChanges> =>
  (set, get, desktop) => {
    const change = (path: string, changed: (tab: FileTab) => FileTab) =>
      set(({ openFiles }) => ({ openFiles: changeTab(openFiles, path, changed) }));
    /** Each change of the plan writes it anew, and what another program takes away there is kept by the main process. */
    const isPlan = (path: string) => path === `${normalizePath(get().currentProject?.path ?? "")}/${DOCUMENT_FILE}`;

    return {
      async reloadFile(path) {
        const asked = get().openFiles.find((tab) => tab.path === path);
        if (asked?.kind !== "text") return;
        const text = await readTabText(desktop, path);
        if (text === null) return;
        // What an editor still holds would otherwise come after the new text and replace it.
        flushPendingEditorContent();
        const replaced = get().openFiles.find(({ id }) => id === asked.id);
        if (replaced && replaced.content !== text) keepGivenUpText(desktop, replaced);
        change(path, (tab) => (tab.id === asked.id ? withDiskText(tab, text) : tab));
        copies.dropSettled();
      },

      reconcileExternalFile(path, diskText, expectedSavedContent, isByAgent = false) {
        flushPendingEditorContent();
        const former = get().openFiles.find((tab) => tab.path === path && tab.kind === "text");
        if (former && !isPlan(path) && !isLengthened(former.savedContent, diskText)) keepFormerText(desktop, former);
        change(path, (tab) => {
          if (tab.kind !== "text") return tab;
          // A tab that was brought back with unsaved words counts as saved what others have written.
          if (diskText === tab.savedContent && diskText !== tab.othersText) return withoutConflict(tab);
          const isUntouched = tab.savedContent === expectedSavedContent && !isUnsaved(tab);
          return isUntouched || diskText === tab.content
            ? withDiskText(tab, diskText)
            : withConflict(tab, diskText, isByAgent);
        });
        copies.dropSettled();
        session.store();
      },

      markExternalChange: (path, externalState) =>
        change(path, (tab) => ({
          ...tab,
          externalState,
          othersText: externalState === "deleted" ? "" : tab.othersText,
        })),
      keepLocalVersion(path) {
        const decided = get().openFiles.find((tab) => tab.path === path);
        if (decided) keepOthersText(desktop, decided);
        change(path, (tab) => ({ ...tab, externalState: undefined }));
      },
    };
  };

const withoutConflict = (tab: FileTab): FileTab =>
  tab.externalState || tab.othersText !== undefined ? { ...tab, externalState: undefined, othersText: undefined } : tab;

/**
 * Who has decided for the own text is asked again only about another change. One that an agent made is also seen on the
 * disk, before or after the agent tells of it.
 */
function withConflict(tab: FileTab, diskText: string, isByAgent: boolean): FileTab {
  if (tab.othersText !== diskText) {
    return { ...tab, externalState: "changed", othersText: diskText, isOthersTextByAgent: isByAgent };
  }
  return isByAgent ? { ...tab, isOthersTextByAgent: true } : tab;
}

/** Whether all of the former text is left, around one new passage. */
function isLengthened(former: string, text: string): boolean {
  let head = 0;
  while (head < former.length && former[head] === text[head]) head++;
  return text.endsWith(former.slice(head)) && text.length >= former.length;
}
