import { type Dirent, readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { compareFileNames, type FolderEntry } from "@tessary/shared-contracts";
import { pathInProject } from "./project-paths";

const MAX_ENTRIES_PER_DIR = 500;
/** Lies in the project folder itself, and is also listed alone. Pages know from it which chapters a book has. */
const CHAPTERS_DIR = "chapters";

/** What the project tree shows of a folder: `maxDepth` levels, all chapters, and of each other folder 500 entries. */
export function readDirectoryRecursive(dirPath: string, basePath: string, maxDepth: number, depth = 0): FolderEntry[] {
  if (depth >= maxDepth) return [];
  const holdsChapters = depth <= 1 && basename(dirPath) === CHAPTERS_DIR;
  return listableEntries(dirPath)
    .sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compareFileNames(a.name, b.name))
    .slice(0, holdsChapters ? undefined : MAX_ENTRIES_PER_DIR)
    .map((entry) => {
      const fullPath = join(dirPath, entry.name);
      const listed = { name: entry.name, path: pathInProject(basePath, fullPath), isDir: entry.isDirectory() };
      if (!listed.isDir) return listed;
      return { ...listed, children: readDirectoryRecursive(fullPath, basePath, maxDepth, depth + 1) };
    });
}

/** Everything in a folder but hidden files and installed packages; nothing when the folder cannot be read. */
export function listableEntries(dirPath: string): Dirent[] {
  try {
    return readdirSync(dirPath, { withFileTypes: true }).filter(
      ({ name }) => !name.startsWith(".") && name !== "node_modules",
    );
  } catch {
    return [];
  }
}
