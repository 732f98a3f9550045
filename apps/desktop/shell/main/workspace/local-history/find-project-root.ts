import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";

const ROOT_MARKERS = ["project.yaml", "project.json"];
const MOST_FOLDERS_UPWARDS = 40;

export function isProjectRoot(folder: string): boolean {
  return ROOT_MARKERS.some((marker) => existsSync(join(folder, marker)));
}

const openedFolders = new Set<string>();

/** A project that was opened stays one, also when another program takes its document away: its texts still have a history. */
export const rememberProjectRoot = (folder: string): void => void openedFolders.add(resolve(folder));

/** The folder of the project that a file belongs to, when only the file's own path is known. */
export function findProjectRootFor(fullPath: string): string | null {
  let folder = dirname(resolve(fullPath));
  for (let step = 0; step < MOST_FOLDERS_UPWARDS; step++) {
    const current = folder;
    if (isProjectRoot(current) || openedFolders.has(current)) return current;
    folder = dirname(current);
    if (folder === current) return null;
  }
  return null;
}
