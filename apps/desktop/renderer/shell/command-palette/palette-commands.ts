/*
 * Binds the palette's commands to the store and to the functions for projects and saving. The
 * state is read once, without subscribing, so the active file and the presence of a project are
 * fixed when the list is built.
 */
import type { Lookup } from "../../locales/translate";
import { saveVersion } from "../../store/project/save-version";
import { useAppStore } from "../../store/use-app-store";
import { pickProject } from "../projects/use-open-project";
import { showSaveFailure, unsavedFiles } from "../save-failure";
import { buildCommandRegistry, type Command } from "./command-registry";

/** The commands as they are when the palette opens: they work on the file and the project of that moment. */
export function paletteCommands(t: Lookup): Command[] {
  const state = useAppStore.getState();
  const { activeFilePath, currentProject } = state;
  return buildCommandRegistry({
    t,
    settings: () => state.setSettingsDialogOpen(true),
    about: () => state.setAboutDialogOpen(true),
    checkUpdate: state.checkForUpdate,
    toggleTree: state.toggleProjectTree,
    toggleBottom: state.toggleBottomPanel,
    newProject: () => state.setNewProjectDialogOpen(true),
    openProject: pickProject,
    // Without an active file this and `closeTab` do nothing, though their lines are still listed.
    save: () => activeFilePath && saveTab(activeFilePath),
    closeTab: () => activeFilePath && state.requestCloseFile(activeFilePath),
    reopenClosed: state.reopenLastClosedFile,
    saveVersion: currentProject?.path ? () => saveVersion(useAppStore, `snapshot: ${timeOfSystem()}`) : undefined,
  });
}

/**
 * Reads the store anew when run. If `saveFile` does not report success, the failure is shown for
 * this one path.
 */
async function saveTab(path: string) {
  if (!(await useAppStore.getState().saveFile(path))) showSaveFailure(useAppStore, unsavedFiles(useAppStore, [path]));
}

/**
 * Called when the version is saved, not when the list is built. It uses the system's locale, not
 * the one chosen in the app.
 */
function timeOfSystem(): string {
  const now = new Date();
  return `${now.toLocaleDateString()} ${now.toLocaleTimeString()}`;
}
