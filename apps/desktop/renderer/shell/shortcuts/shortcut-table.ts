import { useAppStore } from "../../store/use-app-store";
import { pickProject } from "../projects/use-open-project";
import { dispatchEditCommand } from "../top-bar/edit-command";
import { saveEverything } from "../top-bar/save-everything";
import type { Shortcuts } from "./use-global-shortcuts";

const state = () => useAppStore.getState();

/** The keys of the whole window. Find and replace belong to the editors. */
export const shortcuts: Shortcuts = {
  s: () => saveEverything(useAppStore),
  "Shift+s": () => saveEverything(useAppStore),
  z: () => dispatchEditCommand("undo"),
  "Shift+z": () => dispatchEditCommand("redo"),
  y: () => dispatchEditCommand("redo"),
  n: () => state().setNewProjectDialogOpen(true),
  o: pickProject,
  w: () => {
    const { activeFilePath, requestCloseFile } = state();
    // In a split view the author may be writing in the other file.
    const writtenIn = document.activeElement?.closest<HTMLElement>("[data-file]")?.dataset.file;
    const path = writtenIn ?? activeFilePath;
    if (path) requestCloseFile(path);
  },
  "Shift+t": () => state().reopenLastClosedFile(),
  tab: () => state().cycleActiveFile(1),
  "Shift+tab": () => state().cycleActiveFile(-1),
  p: () => state().openPalette("files"),
  "Shift+p": () => state().openPalette("commands"),
  b: () => state().toggleProjectTree(),
  j: () => state().toggleBottomPanel(),
  "Shift+a": () => state().toggleAgentExpanded(),
};
