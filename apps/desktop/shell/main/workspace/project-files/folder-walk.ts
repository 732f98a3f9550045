import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";
import { compareFileNames } from "@tessary/shared-contracts";
import { isSafePath } from "../../ground/path-safety/containment";

export interface WalkedFolder {
  /** As a reader counts: where only the first can be shown, they are those of the first chapters. */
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
  entries.sort((one, other) => compareFileNames(one.name, other.name));
  return { entries, skipped: visible.length - entries.length };
}

function entryWithinProject(projectDir: string, dir: string, name: string): boolean {
  return isSafePath(projectDir, join(dir, name));
}
