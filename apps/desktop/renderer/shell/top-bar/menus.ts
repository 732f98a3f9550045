/*
 * Describes the top menus as plain data, which the bar and its dropdown draw and run. topMenus
 * takes a snapshot of the state, the commands and a translator, and calls no hook, so it can be
 * tested without a page. Labels, disabled flags and some handlers are fixed from that snapshot:
 * the result must be built again when the project, the active file, the view or the split changes.
 */
import type { Lookup } from "../../locales/translate";
import type { AppState } from "../../store/app-store";

export interface MenuAction {
  type: "action";
  label: string;
  /** Only shown: the key itself is bound elsewhere. */
  shortcut?: string;
  disabled?: boolean;
  /**
   * The menu does not use what this returns, so a handler may be asynchronous, but it has to deal
   * with its own failures.
   */
  handler: () => unknown;
}
/**
 * Separators take up an index among the items, so whoever walks the list by index has to skip
 * them.
 */
export type MenuEntryRecord = MenuAction | { type: "separator" };

export interface TopMenu {
  /**
   * Names the menu independently of the language; the bar remembers the open menu by it.
   */
  key: "file" | "edit" | "view" | "help";
  label: string;
  items: readonly MenuEntryRecord[];
}

/** What the menus do beyond the store's own actions. */
export interface MenuCommands {
  openProject(): unknown;
  closeProject(): unknown;
  save(): unknown;
  importWord(): unknown;
  showExport(): unknown;
  showShortcuts(): unknown;
  undo(): unknown;
  redo(): unknown;
}

export function topMenus(state: AppState, commands: MenuCommands, t: Lookup, isMac: boolean): readonly TopMenu[] {
  const { currentProject, activeFilePath, mainView } = state;
  const modKey = isMac ? "⌘" : "Ctrl+";
  // The Mac style writes the signs without a plus: Z becomes ⌘⇧Z there and Ctrl+Shift+Z elsewhere.
  const withShift = (key: string) => (isMac ? `⌘⇧${key}` : `Ctrl+Shift+${key}`);
  const needsProject = !currentProject?.path;
  const needsFile = !activeFilePath;
  // The const assertion keeps the type as the literal "action"; as a mere string it would not fit
  // MenuAction.
  const item = (key: string, handler: () => unknown, rest: { shortcut?: string; disabled?: boolean } = {}) =>
    ({ type: "action", label: t(key), handler, ...rest }) as const;
  const separator = { type: "separator" } as const;
  // Outside the files view a stored split counts as none, so the split entries there turn a split
  // on instead of off.
  const splitDirection = mainView === "files" ? state.splitDirection : "none";
  // The outline is not counted here: choosing right or down while it shows replaces it with a
  // second pane.
  const isSplitInTwo = splitDirection === "horizontal" || splitDirection === "vertical";
  // Either entry ends a split that is already there. With "horizontal" set, both right and down
  // give "none"; turning the split the other way takes a second choice. Only a new split is given
  // the active file.
  const split = (direction: "horizontal" | "vertical") => () =>
    isSplitInTwo ? state.setSplit("none") : state.setSplit(direction, activeFilePath);

  // Entries that lack what they need are mostly shown disabled, but some are left out altogether:
  // the way back to the projects without a project, and the split entries without an active file.
  // Each such group brings its own separator along, so that no two lines stand next to each other.
  return [
    {
      key: "file",
      label: t("topbar.menuFile"),
      items: [
        item("topbar.newProject", () => state.setNewProjectDialogOpen(true), { shortcut: `${modKey}N` }),
        item("topbar.openProject", commands.openProject, { shortcut: `${modKey}O` }),
        item("topbar.openFolder", commands.openProject),
        item("topbar.importDocx", commands.importWord, { disabled: needsProject }),
        item("topbar.save", commands.save, { shortcut: `${modKey}S`, disabled: needsProject }),
        item("topbar.saveAll", commands.save, { shortcut: `${modKey}Shift+S` }),
        item("topbar.export", commands.showExport, { disabled: needsProject }),
        separator,
        item("topbar.closeFile", () => activeFilePath && state.requestCloseFile(activeFilePath), {
          shortcut: `${modKey}W`,
          disabled: needsFile,
        }),
        item("topbar.closeAllFiles", state.closeAllFiles, { disabled: needsFile }),
        ...(currentProject ? [separator, item("topbar.backToProjects", commands.closeProject)] : []),
      ],
    },
    {
      key: "edit",
      label: t("topbar.menuEdit"),
      items: [
        item("topbar.undo", commands.undo, { shortcut: `${modKey}Z` }),
        item("topbar.redo", commands.redo, { shortcut: withShift("Z") }),
        separator,
        item("topbar.find", () => state.requestFind("find"), { shortcut: `${modKey}F`, disabled: needsFile }),
        item("topbar.replace", () => state.requestFind("replace"), { shortcut: `${modKey}H`, disabled: needsFile }),
      ],
    },
    {
      key: "view",
      label: t("topbar.menuView"),
      items: [
        item("topbar.toggleProjectTree", state.toggleProjectTree, { shortcut: `${modKey}B` }),
        item("topbar.toggleBottomPanel", state.toggleBottomPanel, { shortcut: `${modKey}J` }),
        item("topbar.toggleAgentPanel", state.toggleAgentPanel),
        item("workspace.toggleWorkbench", state.toggleAgentExpanded, { shortcut: withShift("A") }),
        item("topbar.toggleNotifications", state.toggleNotificationPanel),
        separator,
        ...(needsFile
          ? []
          : [
              item("topbar.splitOutline", () => state.setSplit(splitDirection === "outline" ? "none" : "outline")),
              item("topbar.splitRight", split("horizontal")),
              item("topbar.splitDown", split("vertical")),
              separator,
            ]),
        item("topbar.themeLight", () => state.setPreferences({ theme: "light" })),
        item("topbar.themeDark", () => state.setPreferences({ theme: "dark" })),
        item("topbar.themeSystem", () => state.setPreferences({ theme: "system" })),
        separator,
        item("topbar.settings", () => state.setSettingsDialogOpen(true)),
      ],
    },
    {
      key: "help",
      label: t("topbar.menuHelp"),
      items: [
        item("topbar.checkForUpdate", state.checkForUpdate),
        separator,
        item("topbar.about", () => state.setAboutDialogOpen(true)),
        item("topbar.shortcuts", commands.showShortcuts),
      ],
    },
  ];
}
