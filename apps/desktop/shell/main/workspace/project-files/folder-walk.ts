import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { isSafePath } from "../../ground/path-safety/containment";

export interface WalkedFolder {
  /** In the order of the file system. */
  entries: Dirent[];
  /** How many links there are, and folders whose real place is outside the project. */
  skipped: number;
}

/** What an agent may see of a folder: nothing hidden, and nothing that leads out of the project. */
export function openFolder(projectDir: string, dir: string): WalkedFolder {
  const visible = readdirSync(dir, { withFileTypes: true }).filter((entry) => !entry.name.startsWith("."));
  const entries = visible.filter((entry) => {
    if (entry.isSymbolicLink()) return false;
    return !entry.isDirectory() || entryWithinProject(projectDir, dir, entry.name);
  });
  return { entries, skipped: visible.length - entries.length };
}

function entryWithinProject(projectDir: string, dir: string, name: string): boolean {
  return isSafePath(projectDir, join(dir, name));
}
