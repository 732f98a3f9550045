import { errorMessage } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { flushPendingEditorContent } from "./editor-flush";
import { changeTab, type FileTab, isUnsaved, textToReplace } from "./file-tab";
import { reconcileTab } from "./reconcile-tab";

export interface TabSaving {
  /**
   * The author's own save: it also writes over what somebody else has put there, once the tab has an `externalState` that
   * says so. False when the file was refused, and when more has been typed or the tab has gone meanwhile.
   */
  saveFile(path: string): Promise<boolean>;
  /** `failed` also names the unsaved tabs with an `externalState`: which text is to stay is for the author to decide. */
  saveAllOpenFiles(): Promise<{ failed: string[] }>;
  hasDirtyFiles(): boolean;
}

export const createTabSaving: CreateSlice<TabSaving> = (set, get, desktop) => {
  const find = (path: string) => get().openFiles.find((tab) => tab.path === path);

  async function write(written: FileTab): Promise<boolean> {
    const { id, path, content, externalState } = written;
    try {
      const expectedText = externalState ? undefined : textToReplace(written);
      if (!(await desktop.writeFile(path, content, expectedText))) {
        // Perhaps because somebody else was there first.
        if (!externalState) await reconcileTab({ getState: get, desktop }, path);
        const now = find(path);
        return now?.id === id && now.savedContent !== written.savedContent && !isUnsaved(now);
      }
    } catch (error) {
      console.warn(`[save-tabs] "${path}" was not saved:`, errorMessage(error));
      return false;
    }
    const saved = (tab: FileTab): FileTab => {
      if (tab.id !== id) return tab;
      // This save settles the conflict that the author saw, not one that was found during it.
      const isSettled = externalState !== undefined || tab.externalState === undefined;
      const conflict = isSettled ? { externalState: undefined, othersText: undefined } : undefined;
      return { ...tab, savedContent: content, ...conflict };
    };
    set(({ openFiles }) => ({ openFiles: changeTab(openFiles, path, saved) }));
    flushPendingEditorContent();
    const tab = find(path);
    return tab?.id === id && !isUnsaved(tab);
  }

  return {
    async saveFile(path) {
      flushPendingEditorContent();
      const tab = find(path);
      if (!tab) return false;
      return tab.kind === "text" ? write(tab) : true;
    },

    async saveAllOpenFiles() {
      flushPendingEditorContent();
      const unsaved = get().openFiles.filter(isUnsaved);
      const saved = await Promise.all(unsaved.map((tab) => !tab.externalState && write(tab)));
      return { failed: unsaved.filter((_, index) => !saved[index]).map((tab) => tab.path) };
    },

    hasDirtyFiles() {
      flushPendingEditorContent();
      return get().openFiles.some(isUnsaved);
    },
  };
};
