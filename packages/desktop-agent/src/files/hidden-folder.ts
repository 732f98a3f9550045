import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "./atomic-write";
import { isInside } from "./inside-folder";

/** What the system itself keeps in a project's hidden folder. All others there are skill packages. */
export const OWN_FOLDERS = [
  "sessions",
  "artifacts",
  "config",
  "history",
  "lint",
  "agents",
  "chapter-archive",
  "chapter-candidates",
  "chapter-runs",
  "proposals",
  "research-media",
  "restore",
  "unfinished-save",
  "unsaved",
] as const;

type NamesInside = [] | [(typeof OWN_FOLDERS)[number], ...string[]];

/** A disk that goes away leaves an empty folder in its place. */
const seen = new Set<string>();

/**
 * A folder inside the project's hidden one, made when it is missing. Git ignores all of that from the first moment on: a
 * version that held the conversations would take them back with the texts. It fails when the project is gone: work that
 * ends after its project was moved or deleted must not bring the folder back. It also fails when a received project leads
 * elsewhere from there, into any folder of the author's.
 */
export function makeHiddenFolder(projectPath: string, ...names: NamesInside): string {
  const hidden = join(projectPath, ".brimel");
  if (!existsSync(projectPath) || (seen.has(hidden) && readdirSync(projectPath).length === 0)) {
    throw new Error(`项目文件夹已经不在原来的位置：${projectPath}`);
  }
  makeFolder(projectPath, hidden);
  seen.add(hidden);
  const ignoreFile = join(hidden, ".gitignore");
  try {
    if (!existsSync(ignoreFile)) atomicWriteFileSync(ignoreFile, "*\n");
  } catch {
    // On a full disk there may still be room for the name of a file that is kept. The next call tries again.
  }
  return names.reduce<string>((folder, name) => makeFolder(projectPath, join(folder, name)), hidden);
}

function makeFolder(projectPath: string, folder: string): string {
  const present = lstatSync(folder, { throwIfNoEntry: false });
  if (!present) mkdirSync(folder);
  else if (
    present.isSymbolicLink() &&
    !(existsSync(folder) && isInside(realpathSync(projectPath), realpathSync(folder)))
  )
    throw new Error(`这个文件夹是一个指向项目之外的链接，请先删除它：${folder}`);
  return folder;
}
