import { realpathSync } from "node:fs";
import { type FolderChange, watchTree } from "./watch-tree";

export interface FolderWatch {
  on(event: "error", listener: (error: unknown) => void): FolderWatch;
  close(): Promise<void>;
}

type Callback = (change: FolderChange, name: string | undefined) => void;

interface SharedWatch {
  tree: { close(): void };
  followers: Set<{ callback: Callback; onError: (error: unknown) => void }>;
}

/** Several follow the open project, and its folder is watched once for all of them. */
const watches = new Map<string, SharedWatch>();

/**
 * Watches a folder with everything below it, until the answer is closed; the answer reports errors as "error" events.
 * `callback` hears the changed file relative to the folder, or no name when the folder itself went away. Hidden folders
 * and installed packages are not watched. Throws when there is no such folder.
 */
export function watchDir(dir: string, callback: Callback): FolderWatch {
  const folder = realpathSync(dir);
  const shared = watches.get(folder) ?? startWatch(folder);
  const follower = { callback, onError: (_error: unknown): void => undefined };
  shared.followers.add(follower);
  const followed: FolderWatch = {
    on(_event, listener) {
      follower.onError = listener;
      return followed;
    },
    async close() {
      if (!shared.followers.delete(follower) || shared.followers.size > 0) return;
      shared.tree.close();
      if (watches.get(folder) === shared) watches.delete(folder);
    },
  };
  return followed;
}

function startWatch(folder: string): SharedWatch {
  const followers: SharedWatch["followers"] = new Set();
  const tree = watchTree(folder, {
    onChange(change, path) {
      for (const { callback } of [...followers]) callback(change, path);
    },
    onError(error) {
      watches.delete(folder);
      for (const { onError } of [...followers]) onError(error);
    },
  });
  const shared = { tree, followers };
  watches.set(folder, shared);
  return shared;
}
