import { resolve } from "node:path";
import type { Logger } from "../../ground/logging/process-logger";
import { type FolderWatch, watchDir } from "./watch-dir";

/** Work begins once a folder has been left alone this long. */
export const DEBOUNCE_MS = 500;

export interface DebouncedWatch {
  /** Begins each log entry. */
  name: string;
  /** What the log says when the folder cannot be watched. */
  unavailable: string;
  /** What the log says when the work fails. */
  failed: string;
  /** Whether the work is to be done for this change. The path is relative to the folder; without one it can be any. */
  concerns(path: string | undefined): boolean;
  /** Runs after the last change of a burst, in the folder watched then. */
  act(folder: string): unknown;
  /** Forgets the changes noted for work that will not come. */
  forget?(): void;
  log: Logger;
}

export type DebouncedFolderWatcher = ReturnType<typeof createDebouncedFolderWatcher>;

/** Follows one folder at a time. Nothing here fails its caller: whoever starts it also looks through the folder once. */
export function createDebouncedFolderWatcher(watched: DebouncedWatch) {
  const { name, unavailable, failed, concerns, act, forget, log } = watched;
  let active: { folder: string; watch: FolderWatch } | undefined;
  let timer: NodeJS.Timeout | undefined;

  const stop = () => {
    clearTimeout(timer);
    forget?.();
    active?.watch.close().catch((err) => log.debug({ err }, `${name} did not close`));
    active = undefined;
  };

  const run = async (dir: string) => {
    try {
      await act(dir);
    } catch (err) {
      log.warn({ dir, err }, failed);
    }
  };

  return {
    /** A folder that is already watched stays so, with the work it has pending. */
    start(dir: string): void {
      const folder = resolve(dir);
      if (active?.folder === folder) return;
      stop();
      try {
        const notice = (path: string | undefined) => {
          if (!concerns(path?.replaceAll("\\", "/"))) return;
          clearTimeout(timer);
          timer = setTimeout(run, DEBOUNCE_MS, folder);
        };
        const watch = watchDir(folder, (_change, path) => notice(path));
        watch.on("error", (err) => {
          log.warn({ dir: folder, err }, `${name} error`);
          if (active?.watch === watch) stop();
        });
        active = { folder, watch };
        log.info({ dir: folder }, `${name} started`);
      } catch (err) {
        log.warn({ dir: folder, err }, unavailable);
      }
    },
    stop,
  };
}
