/*
 * Reads the project's folder as a tree and flattens it into relative file paths.
 */
import { errorMessage, type FolderEntry } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { normalizeRelativePath } from "../../store/project/project-paths";

const FOLDER_LEVELS = 8;

/** The files of the open project, by their paths inside its folder. */
export async function listProjectFiles({ getState, desktop }: Pick<AppStore, "getState" | "desktop">) {
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return [];
  // A failed reading is logged and gives an empty list, so the palette can go on with commands
  // alone and its caller needs no catch.
  try {
    return filesIn(await desktop.readDirectory(projectPath, FOLDER_LEVELS));
  } catch (error) {
    console.warn("[command-palette] the project's files were not listed:", errorMessage(error));
    return [];
  }
}

/**
 * Folders are not listed themselves; one without `children` adds nothing.
 */
const filesIn = (entries: readonly FolderEntry[]): string[] =>
  entries.flatMap(({ path, isDir, children }) => (isDir ? filesIn(children ?? []) : [normalizeRelativePath(path)]));
