/*
 * Turns a set of actions into the lines that the palette lists. The caller supplies what each
 * command does; label key, icon and shown shortcut are fixed here. An action that is undefined
 * yields no line.
 */
import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";

/** A line of the palette. */
export interface Command {
  /**
   * Must be unique among commands and files, as it is the key of the drawn entry.
   */
  id: string;
  label: string;
  icon: IconName;
  /** Only shown: the key itself is bound elsewhere. */
  shortcut?: string;
  /** It opens a file, and resolves once that is shown. */
  isFile?: boolean;
  /**
   * The palette awaits what this returns, so it may be a promise.
   */
  handler: () => unknown;
}

/**
 * A new id obliges callers to supply its action, but its line appears only once it is also added
 * to the list below.
 */
type CommandId = "settings" | "about" | "checkUpdate" | "toggleTree" | "toggleBottom" | "newProject" | "openProject";
type FileCommandId = "save" | "closeTab" | "reopenClosed";

/** What each command does. */
export type CommandActions = Record<CommandId | FileCommandId, () => unknown> & {
  t: Lookup;
  /** Only while a project is open. */
  saveVersion?: () => unknown;
};

export function buildCommandRegistry({ t, ...actions }: CommandActions): Command[] {
  // Gives a list of one or none, so that spreading it drops an absent command without leaving a
  // gap.
  const command = (id: keyof typeof actions, key: string, icon: IconName, shortcut?: string): Command[] => {
    const handler = actions[id];
    return handler ? [{ id, label: t(key), icon, shortcut, handler }] : [];
  };
  // This order is what an empty query shows, and it decides between equally close matches.
  return [
    ...command("settings", "topbar.settings", "settings"),
    ...command("about", "topbar.about", "info"),
    ...command("checkUpdate", "topbar.checkForUpdate", "update"),
    ...command("toggleTree", "topbar.toggleProjectTree", "folder", "Ctrl+B"),
    ...command("toggleBottom", "topbar.toggleBottomPanel", "bottom_panel_open", "Ctrl+J"),
    ...command("newProject", "topbar.newProject", "add", "Ctrl+N"),
    ...command("openProject", "topbar.openProject", "folder_open", "Ctrl+O"),
    ...command("save", "topbar.save", "save", "Ctrl+S"),
    ...command("closeTab", "fileEditor.close", "close", "Ctrl+W"),
    ...command("reopenClosed", "fileEditor.reopenClosed", "history", "Ctrl+Shift+T"),
    ...command("saveVersion", "statusBar.saveVersion", "commit"),
  ];
}
