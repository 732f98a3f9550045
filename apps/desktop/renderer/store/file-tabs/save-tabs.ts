import { errorMessage } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { flushPendingEditorContent } from "./editor-flush";
import { changeTab, type FileTab, isUnsaved } from "./file-tab";

export interface TabSaving {
  /**
   * The author's own save: it also writes over what somebody else has put there. False when the file was refused, and
   * when more has been typed or the tab has gone meanwhile.
   */
  saveFile(path: string): Promise<boolean>;
  /** `failed` also names the unsaved tabs with an `externalState`: which text is to stay is for the author to decide. */
  saveAllOpenFiles(): Promise<{ failed: string[] }>;
  hasDirtyFiles(): boolean;
}

export const createTabSaving: CreateSlice<TabSaving> = (set, get, desktop) => {
  const find = (path: string) => get().openFiles.find((tab) => tab.path === path);

  async function write({ id, path, content, externalState }: FileTab): Promise<boolean> {
    try {
      if (!(await desktop.writeFile(path, content))) return false;
    } catch (error) {
      console.warn(`[save-tabs] "${path}" was not saved:`, errorMessage(error));
      return false;
    }
    const saved = (tab: FileTab): FileTab => {
      if (tab.id !== id) return tab;
      // This save settles the conflict that the author saw, not one that was found during it.
      return { ...tab, savedContent: content, externalState: externalState ? undefined : tab.externalState };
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
