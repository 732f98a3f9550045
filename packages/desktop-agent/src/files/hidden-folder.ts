import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "./atomic-write";

/**
 * A folder inside the project's hidden one, made when it is missing. Git ignores all of that from the first moment on: a
 * version that held the conversations would take them back with the texts. It fails when the project is gone: work that
 * ends after its project was moved or deleted must not bring the folder back.
 */
export function makeHiddenFolder(projectPath: string, ...names: readonly string[]): string {
  if (!existsSync(projectPath)) throw new Error(`项目文件夹已经不在原来的位置：${projectPath}`);
  const hidden = join(projectPath, ".brimel");
  makeFolder(hidden);
  const ignoreFile = join(hidden, ".gitignore");
  try {
    if (!existsSync(ignoreFile)) atomicWriteFileSync(ignoreFile, "*\n");
  } catch {
    // On a full disk there may still be room for the name of a file that is kept. The next call tries again.
  }
  return names.reduce((folder, name) => makeFolder(join(folder, name)), hidden);
}

function makeFolder(folder: string): string {
  if (!existsSync(folder)) mkdirSync(folder);
  return folder;
}
