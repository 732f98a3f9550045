import { errorMessage } from "@tessary/shared-contracts";
import { isNeverText } from "../../project-files/file-kinds";
import type { AppStore } from "../app-store";
import { baseName } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import { reconcileTab } from "./reconcile-tab";

/**
 * Another program has renamed or moved files: their tabs go along, with whatever was typed there. `changed` are the files
 * of which the folder's watch has told. A tab knows its own by the text that was saved last.
 */
export async function followRenamedFiles(
  store: Pick<AppStore, "getState" | "desktop">,
  changed: ReadonlySet<string>,
): Promise<void> {
  const { getState, desktop } = store;
  const isStillOpen = stillOpen(getState);
  const isShown = (path: string) => getState().openFiles.some((tab) => tab.path === path);
  try {
    const appeared = [...changed].filter((path) => !isShown(path) && !isNeverText(path));
    if (appeared.length === 0) return;
    for (const { id, path: from, kind, savedContent } of getState().openFiles) {
      if (kind !== "text" || savedContent.trim() === "" || (await desktop.pathExists(from))) continue;
      // Where a whole folder got another name, its files have kept theirs.
      const hasSameName = (path: string) => Number(baseName(path) === baseName(from));
      for (const to of appeared.toSorted((one, other) => hasSameName(other) - hasSameName(one))) {
        if ((await desktop.readFile(to)) !== savedContent) continue;
        const isSameTab = getState().openFiles.some((tab) => tab.id === id && tab.path === from);
        if (!isStillOpen() || !isSameTab || isShown(to)) break;
        getState().renameOpenFile(from, to, baseName(to));
        // It may have counted as deleted for a moment.
        await reconcileTab(store, to);
        break;
      }
    }
  } catch (error) {
    console.warn("[file-tabs] renamed files were not followed:", errorMessage(error));
  }
}
