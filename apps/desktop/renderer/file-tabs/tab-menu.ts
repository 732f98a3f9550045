/*
 * Builds the entries of a tab's context menu from one look at the store. Which entries can be
 * chosen is settled while the list is built; an action runs on its click and goes to the store,
 * the clipboard or the desktop.
 */
import type { IconName } from "../kit/icon";
import type { Lookup } from "../locales/translate";
import type { ContextMenuItem } from "../shell/context-menu/context-menu";
import type { AppStore } from "../store/app-store";

const SEPARATOR: ContextMenuItem = { type: "separator" };

/** What can be done with an open file and its neighbours. */
export function tabMenuItems(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
  t: Lookup,
): ContextMenuItem[] {
  const state = getState();
  const { openFiles, pinnedPaths, recentlyClosed } = state;
  // An entry that has nothing to act on is disabled rather than left out, so the order stays the
  // same. The last tab, for instance, has nothing to its right.
  const item = (key: string, icon: IconName, onClick: () => unknown, isOffered = true): ContextMenuItem => ({
    type: "item",
    label: t(`fileEditor.${key}`),
    icon,
    disabled: !isOffered,
    // The result is dropped, so an action that can fail has to catch its own failure, as copyPath
    // does.
    onClick: () => void onClick(),
  });
  return [
    item(pinnedPaths.has(path) ? "unpin" : "pin", "push_pin", () => state.togglePinTab(path)),
    SEPARATOR,
    item("close", "close", () => state.requestCloseFile(path)),
    item("closeOthers", "tab", () => state.closeOtherFiles(path), openFiles.length > 1),
    item("closeToRight", "last_page", () => state.closeFilesToRight(path), openFiles.at(-1)?.path !== path),
    SEPARATOR,
    item("reopenClosed", "history", state.reopenLastClosedFile, recentlyClosed.length > 0),
    SEPARATOR,
    // The system may refuse its clipboard, and then nothing has changed.
    item("copyPath", "content_copy", () => navigator.clipboard.writeText(path).catch(() => undefined)),
    item("showInExplorer", "folder_open", () => desktop.showItemInFolder(path)),
    SEPARATOR,
    item("splitRight", "vertical_split", () => state.setSplit("horizontal", path)),
    item("splitDown", "horizontal_split", () => state.setSplit("vertical", path)),
    SEPARATOR,
    item("splitOutline", "view_sidebar", () => state.setSplit("outline")),
  ];
}
