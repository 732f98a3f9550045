import { errorMessage, ILLEGAL_DISK_CHARS } from "@tessary/shared-contracts";
import type { StoreApi } from "zustand";
import { availableLocales } from "../locales/message-modules";
import { translate } from "../locales/translate";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import type { AppStore } from "../store/app-store";
import { isUnsaved } from "../store/file-tabs/file-tab";
import { isAtOrUnder } from "../store/file-tabs/rename-tabs";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { INSTRUCTION_MS, tellAuthor } from "../store/tell-author";
import { DISPLAY_NAMES, findNode, folderOf, insertChild, pathIn, ROOT_PATH, type TreeEntry } from "./tree-entries";
import type { TreeListing } from "./tree-listing";

const CHAPTER_FOLDER = "/chapters";
/** Under another name, nobody would find what they hold. */
const FIXED = new Set([CHAPTER_FOLDER, "/settings", "/materials", "/assets", "/assets/images", "/project.yaml"]);
/** "第1.5章" has none. */
const FILE_ENDING = /\.[a-z][a-z0-9]*$/i;

/** The main process takes no more at once. */
const IMPORT_BATCH = 100;

export type TreeChanges = ReturnType<typeof createTreeChanges>;

/**
 * What the author does with the files of the project that is open now. Each says by itself why it failed. `create` and
 * `rename` answer whether the field of the name is done with.
 */
export function createTreeChanges(app: Pick<AppStore, "getState" | "desktop">, listing: StoreApi<TreeListing>) {
  const { getState, desktop } = app;
  const isStillOpen = stillOpen(getState);
  const projectPath = getState().currentProject?.path ?? "";

  const fullPath = (path: string) => (path === ROOT_PATH ? projectPath : projectPath + path);
  const refuse = (key: string, name = "") => tellAuthor(app, "error", `projectTree.${key}`, { name });

  function isFreeName(name: string, path: string): boolean {
    // Gone from the tree, and the chapter from the book.
    const isHidden = name.startsWith(".");
    if (name === "" || isHidden || name.includes("..") || ILLEGAL_DISK_CHARS.test(name)) refuse("invalidName");
    else if (findNode(listing.getState().tree, path)) refuse("nameExists", name);
    else return true;
    return false;
  }

  /** The name on the disk. The author types "章节" for the folder that the tree shows under this name. */
  function nameOnDisk(typed: string, folder: string, isDir: boolean): string {
    const name = typed.trim();
    if (folder === CHAPTER_FOLDER && !isDir && name !== "" && !FILE_ENDING.test(name)) return `${name}.md`;
    if (folder !== ROOT_PATH || !isDir) return name;
    const isShownAs = (key: string) => availableLocales.some((locale) => translate(locale, key) === name);
    return [...DISPLAY_NAMES].find(([, key]) => isShownAs(key))?.[0] ?? name;
  }

  /** Undefined when the request was turned down as a whole, or another project is open by now. */
  async function ask(request: Promise<boolean>, failure: string): Promise<boolean | undefined> {
    try {
      const isDone = (await request) !== false;
      if (!isStillOpen()) return undefined;
      if (!isDone) refuse(failure);
      return isDone;
    } catch (error) {
      console.warn("[project-tree]", errorMessage(error));
      if (isStillOpen()) refuse(failure);
      return undefined;
    }
  }

  /** The history keeps a deleted file as it stands on the disk. False: there are words that would be lost with it. */
  async function saveLastWords(path: string): Promise<boolean> {
    if (!getState().hasDirtyFiles()) return true;
    const unsaved = getState().openFiles.filter((tab) => isUnsaved(tab) && isAtOrUnder(tab.path, path));
    // The first save may only find out that somebody else has changed the file.
    const save = async (file: string) => (await getState().saveFile(file)) || getState().saveFile(file);
    const saved = await Promise.all(unsaved.map((tab) => save(tab.path)));
    return !saved.includes(false);
  }

  const isFolderAmongChapters = (source: string): boolean =>
    findNode(listing.getState().tree, pathIn(CHAPTER_FOLDER, baseName(source)))?.isDir === true;

  return {
    async create(folder: string, typed: string, isDir: boolean): Promise<boolean> {
      const name = nameOnDisk(typed, folder, isDir);
      const path = pathIn(folder, name);
      if (!isFreeName(name, path)) return false;
      const isCreated = await ask(desktop.createEntry(fullPath(path), isDir), "createFailed");
      if (!isCreated) return isCreated !== undefined;
      const entry: TreeEntry = { name, path, isDir, ...(isDir && { children: [] }) };
      listing.getState().change((tree) => insertChild(tree, folder, entry));
      if (!isDir) {
        const file = normalizePath(fullPath(path));
        getState().openFile(file, name, "");
        getState().requestKeyboard(file);
      }
      return true;
    },

    async rename(path: string, typed: string): Promise<boolean> {
      const isDir = findNode(listing.getState().tree, path)?.isDir === true;
      const name = nameOnDisk(typed, folderOf(path), isDir);
      const newPath = pathIn(folderOf(path), name);
      if (newPath === path) return true;
      if (FIXED.has(path)) {
        const key = DISPLAY_NAMES.get(path.slice(1));
        refuse("keepsName", key ? translate(getState().resolvedLocale, key) : baseName(path));
        return true;
      }
      if (!isFreeName(name, newPath)) return false;
      const [from, to] = [path, newPath].map((each) => normalizePath(fullPath(each))) as [string, string];
      // A save by itself during the renaming would leave the text behind, in a file under the old name.
      if (getState().autoSaveEnabled && getState().hasDirtyFiles()) await getState().saveAllOpenFiles();
      const isRenamed = await ask(desktop.renameEntry(from, to), "renameFailed");
      if (!isRenamed) return isRenamed !== undefined;
      getState().renameOpenFile(from, to, name);
      listing.getState().rename(path, name);
      return true;
    },

    async remove({ path, name, isDir }: TreeEntry): Promise<void> {
      const t = (key: string) => translate(getState().resolvedLocale, key, { name });
      const isConfirmed = await requestConfirm({
        title: t(isDir ? "projectTree.deleteDirTitle" : "projectTree.deleteFileTitle"),
        message: t(isDir ? "projectTree.deleteConfirmDir" : "projectTree.deleteConfirmFile"),
        confirmLabel: t("common.delete"),
        variant: "danger",
      });
      if (!isConfirmed || !isStillOpen()) return;
      const deleted = normalizePath(fullPath(path));
      if (!(await saveLastWords(deleted))) return refuse("deleteFailed");
      if (!(await ask(desktop.deleteEntry(fullPath(path)), "deleteFailed"))) return;
      getState().closeFilesUnder(deleted);
      listing.getState().remove(path);
    },

    /** Shows a folder from the inside and a file in its folder. */
    reveal({ path, isDir }: Pick<TreeEntry, "path" | "isDir">): void {
      if (isDir) desktop.openPath(fullPath(path));
      else desktop.showItemInFolder(fullPath(path));
    },

    /** Copies files and folders from outside the project into one of its folders. */
    async importFiles(folder: string, sources: readonly string[]): Promise<void> {
      if (sources.length === 0) return;
      let imported = 0;
      try {
        for (let from = 0; from < sources.length; from += IMPORT_BATCH) {
          const answer = await desktop.importFiles(projectPath, folder, sources.slice(from, from + IMPORT_BATCH));
          imported += Array.isArray(answer) ? answer.length : answer.imported.length;
        }
      } catch (error) {
        console.warn("[project-tree] files were not imported:", errorMessage(error));
      }
      if (!isStillOpen()) return;
      if (imported < sources.filter(isVisible).length) refuse("importFailed");
      else if (folder === CHAPTER_FOLDER && sources.some((path) => /\.txt$/i.test(path))) {
        tellAuthor(app, "info", "projectTree.chaptersAreMarkdown", {}, INSTRUCTION_MS);
      }
      if (folder !== ROOT_PATH) void listing.getState().expand(folder);
      await listing.getState().refresh();
      if (folder === CHAPTER_FOLDER && sources.some(isFolderAmongChapters)) {
        tellAuthor(app, "info", "projectTree.chaptersLieInFolder", {}, INSTRUCTION_MS);
      }
    },
  };
}

/** The others are passed over on purpose. */
const isVisible = (path: string) => !baseName(path).startsWith(".") && baseName(path) !== "node_modules";
