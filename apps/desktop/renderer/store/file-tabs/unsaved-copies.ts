import { type BrimelDesktop, errorMessage, type UnsavedText } from "@tessary/shared-contracts";
import type { GetState } from "../create-slice";
import { KEPT_EDITS_PATH } from "../creative-fields/kept-edits";
import { baseName, normalizePath } from "../project/project-paths";
import { registerProjectReset } from "../project-reset";
import { type FileTab, isUnsaved } from "./file-tab";
import { isAtOrUnder } from "./rename-tabs";
import type { SavedTab } from "./tab-session";

/** What may not go into its file yet lies beside it, so that it outlasts the window. */
export interface UnsavedCopies {
  /** For tabs that are not to be saved now, or whose save has failed. A copy is written only when the tab says something new. */
  keep(unsaved: readonly FileTab[]): void;
  /** The files whose unsaved text, as it is now, lies safe beside them. */
  whenKept(): Promise<ReadonlySet<string>>;
  /** The copies of tabs that have been saved, reloaded or closed are not needed any more. */
  dropSettled(): void;
  /** The texts that were kept when the project was last open, by their full path. */
  readKept(projectPath: string): Promise<KeptTexts>;
  /** They are in these tabs again. */
  takeUp(kept: KeptTexts, restored: readonly FileTab[]): void;
}

type KeptTexts = ReadonlyMap<string, UnsavedText>;

interface Copy {
  path: string;
  /** Missing when it could not be written: the next save tries again. */
  text?: string;
  isUndisputed?: boolean;
}

export function createUnsavedCopies(get: GetState, desktop: BrimelDesktop): UnsavedCopies {
  /** By tab. */
  const copies = new Map<string, Copy>();
  const underWay = new Set<Promise<void>>();
  // Whoever leaves a project with unsaved texts finds them there again.
  registerProjectReset(() => copies.clear());

  function write(path: string, text: string | null, isUndisputed = false) {
    const projectPath = get().currentProject?.path;
    if (!projectPath) return;
    const inProject = path.slice(normalizePath(projectPath).length);
    const writing = desktop
      .keepUnsavedText(projectPath, inProject, text, isUndisputed)
      .catch((error) => {
        console.warn(`[file-tabs] the unsaved text of "${path}" lies only here:`, errorMessage(error));
        for (const copy of copies.values()) if (copy.path === path) copy.text = undefined;
      })
      .finally(() => underWay.delete(writing));
    underWay.add(writing);
  }

  function dropSettled() {
    if (copies.size === 0) return;
    const unsaved = new Set(
      get()
        .openFiles.filter(isUnsaved)
        .map(({ id }) => id),
    );
    for (const [id, { path }] of copies) {
      if (unsaved.has(id)) continue;
      copies.delete(id);
      write(path, null);
    }
  }

  return {
    keep(unsavedTabs) {
      const { currentProject, openFiles } = get();
      if (!currentProject?.path) return;
      for (const { id, savedContent } of unsavedTabs) {
        const tab = openFiles.find((open) => open.id === id);
        // Where only more was typed during the save, the next one comes soon.
        if (!tab || !isUnsaved(tab) || tab.savedContent !== savedContent) continue;
        if (!isAtOrUnder(tab.path, normalizePath(currentProject.path))) continue;
        const copy = copies.get(id);
        const isUndisputed = tab.externalState === undefined;
        if (copy?.path === tab.path && copy.text === tab.content && copy.isUndisputed === isUndisputed) continue;
        if (copy && copy.path !== tab.path) write(copy.path, null);
        write(tab.path, tab.content, isUndisputed);
        copies.set(id, { path: tab.path, text: tab.content, isUndisputed });
      }
    },

    async whenKept() {
      await Promise.all(underWay);
      const isKept = ({ id, content }: FileTab) => copies.get(id)?.text === content;
      return new Set(get().openFiles.flatMap((tab) => (isKept(tab) ? [tab.path] : [])));
    },

    dropSettled,

    async readKept(projectPath) {
      try {
        const texts = await desktop.listUnsavedTexts(projectPath);
        const ofFiles = texts.filter(({ path }) => path !== KEPT_EDITS_PATH);
        return new Map(ofFiles.map((kept) => [normalizePath(projectPath) + kept.path, kept]));
      } catch (error) {
        console.warn("[file-tabs] what was not saved is not known:", errorMessage(error));
        return new Map();
      }
    },

    takeUp(kept, restored) {
      const { openFiles } = get();
      for (const { id, path } of restored) {
        const text = kept.get(path)?.text;
        // In the place of a tab in which the author has typed meanwhile, it waits for the next opening.
        if (text !== undefined && openFiles.some((tab) => tab.id === id)) copies.set(id, { path, text });
      }
      dropSettled();
    },
  };
}

/** Where the tabs of a project are not remembered any more, its unsaved texts still open. */
export const withKeptTexts = (tabs: readonly SavedTab[], kept: KeptTexts): SavedTab[] => {
  const known = new Set(tabs.map(({ path }) => path));
  const forgotten = [...kept.keys()].filter((path) => !known.has(path));
  return [...tabs, ...forgotten.map((path) => ({ path, name: baseName(path), kind: "text" as const }))];
};
