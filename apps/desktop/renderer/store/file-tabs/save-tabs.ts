import { chapterHeading, errorMessage, frontmatterOrder } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { nextTurn } from "../next-turn";
import { normalizePath } from "../project/project-paths";
import { refreshChapter } from "../project/refresh-document";
import { flushPendingEditorContent } from "./editor-flush";
import { changeTab, type FileTab, isUnsaved, textToReplace } from "./file-tab";
import { reconcileTab } from "./reconcile-tab";
import { isAtOrUnder } from "./rename-tabs";
import type { UnsavedCopies } from "./unsaved-copies";

export interface TabSaving {
  /**
   * The author's own save: it also writes over what somebody else has put there, once the tab has an `externalState` that
   * says so. False when the file was refused, and when more has been typed or the tab has gone meanwhile.
   */
  saveFile(path: string): Promise<boolean>;
  /**
   * `failed` also names the unsaved tabs with an `externalState`: which text is to stay is for the author to decide.
   * `whileTyping`: what the editors have not handed over yet, and what comes during the save, waits for the next one.
   */
  saveAllOpenFiles(whileTyping?: boolean): Promise<{ failed: string[] }>;
  hasDirtyFiles(): boolean;
  /** What is typed outlasts the window, while the author saves their files by hand. Answers the files where it does. */
  keepUnsavedCopies(whileTyping?: boolean): Promise<ReadonlySet<string>>;
}

export const createTabSaving =
  (copies: UnsavedCopies): CreateSlice<TabSaving> =>
  (set, get, desktop) => {
    const find = (path: string) => get().openFiles.find((tab) => tab.path === path);

    /** The saves of a tab follow each other: each has to know what the one before has left on the disk. */
    const underWay = new Map<string, Promise<boolean>>();
    function save({ id }: FileTab, isDecided = false): Promise<boolean> {
      const writeNow = () => {
        const tab = get().openFiles.find((open) => open.id === id);
        return tab !== undefined && (isDecided || !tab.externalState) && write(tab, isDecided);
      };
      const before = underWay.get(id);
      const own = Promise.resolve(before ? before.then(writeNow) : writeNow()).finally(() => {
        if (underWay.get(id) === own) underWay.delete(id);
      });
      underWay.set(id, own);
      return own;
    }

    /**
     * Whether the disk holds the text that the tab had. `isDecided`: the author has seen that somebody else changed the file,
     * and saves all the same.
     */
    async function write(written: FileTab, isDecided: boolean): Promise<boolean> {
      const { id, path, content } = written;
      try {
        const expectedText = isDecided ? undefined : await fingerprint(textToReplace(written));
        if (!(await desktop.writeFile(path, content, expectedText))) {
          // Perhaps because somebody else was there first, and may go on writing for a while.
          copies.keep([written]);
          if (!isDecided) await reconcileTab({ getState: get, desktop }, path);
          const now = find(path);
          return now?.id === id && now.savedContent !== written.savedContent && !isUnsaved(now);
        }
      } catch (error) {
        console.warn(`[save-tabs] "${path}" was not saved:`, errorMessage(error));
        return false;
      }
      const hasChanged = (read: (text: string) => unknown) => read(content) !== read(written.savedContent);
      const wasDeleted = written.othersText === "";
      if (wasDeleted || hasChanged(chapterHeading) || hasChanged(frontmatterOrder)) changeInChapterList(path);
      const saved = (tab: FileTab): FileTab => {
        if (tab.id !== id) return tab;
        // This save settles the conflict that the author saw, not one that was found during it.
        const isSettled = isDecided || tab.externalState === undefined;
        const conflict = isSettled ? { externalState: undefined, othersText: undefined } : undefined;
        return { ...tab, savedContent: content, ...conflict };
      };
      set(({ openFiles }) => ({ openFiles: changeTab(openFiles, path, saved) }));
      copies.dropSettled();
      return true;
    }

    /** Also takes over what was typed during the save. */
    function holdsMore({ id }: FileTab): boolean {
      flushPendingEditorContent();
      const tab = get().openFiles.find((open) => open.id === id);
      return !tab || isUnsaved(tab);
    }

    function changeInChapterList(path: string) {
      const projectPath = get().currentProject?.path;
      const folder = normalizePath(projectPath ?? "");
      if (!projectPath || !isAtOrUnder(path, `${folder}/chapters`)) return;
      void refreshChapter({ getState: get, desktop }, projectPath, path.slice(folder.length + 1));
    }

    return {
      async saveFile(path) {
        flushPendingEditorContent();
        const tab = find(path);
        if (!tab) return false;
        if (tab.kind !== "text") return true;
        return (await save(tab, tab.externalState !== undefined)) && !holdsMore(tab);
      },

      async saveAllOpenFiles(whileTyping = false) {
        if (!whileTyping) flushPendingEditorContent();
        const unsaved = get().openFiles.filter(isUnsaved);
        const saved = await Promise.all(unsaved.map((tab) => save(tab)));
        const failed = unsaved.filter((tab, index) => !saved[index] || (!whileTyping && holdsMore(tab)));
        copies.keep(failed);
        return { failed: failed.map((tab) => tab.path) };
      },

      hasDirtyFiles() {
        flushPendingEditorContent();
        return get().openFiles.some(isUnsaved);
      },

      keepUnsavedCopies(whileTyping = false) {
        if (!whileTyping) flushPendingEditorContent();
        copies.keep(get().openFiles.filter(isUnsaved));
        copies.dropSettled();
        return copies.whenKept();
      },
    };
  };

/** Of the text as it reads back from its file. */
async function fingerprint(text: string): Promise<string> {
  await nextTurn();
  const bytes = new TextEncoder().encode(text.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n"));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  await nextTurn();
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
}
