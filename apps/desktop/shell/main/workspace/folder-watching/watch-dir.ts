import { realpathSync } from "node:fs";
import { relative } from "node:path";
import { type FSWatcher, watch } from "chokidar";

export type FolderWatch = FSWatcher;
export type FolderChange = "add" | "addDir" | "change" | "unlink" | "unlinkDir";

/**
 * Watches a folder with everything below it, until the answer is closed; the answer reports errors as "error" events.
 * `callback` hears the changed file relative to the folder, or no name when the folder itself went away. What
 * `isIgnored` names is not watched at all. Throws when there is no such folder.
 */
export function watchDir(
  dir: string,
  callback: (change: FolderChange, name: string | undefined) => void,
  isIgnored: (name: string) => boolean = () => false,
): FolderWatch {
  const folder = realpathSync(dir);
  // A link inside a project may lead to the author's whole disk, so links are not followed.
  const options = { ignoreInitial: true, followSymlinks: false };
  const watcher = watch(folder, { ...options, ignored: (path) => isIgnored(relative(folder, path)) });
  return watcher.on("all", (change, path) => {
    callback(change as FolderChange, relative(folder, path) || undefined);
  });
}
