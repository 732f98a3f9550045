import { mkdirSync } from "node:fs";
import type { Logger } from "../../ground/logging/process-logger";
import { createDebouncedFolderWatcher } from "../../workspace/folder-watching/debounced-folder-watcher";

export interface CraftFolderWatcherNeeds {
  /** The author's own craft documents. Those that come with the application change only with a release. */
  craftDir: string;
  scanAndReindexCraftKb: () => Promise<unknown>;
  log: Logger;
}

/** Brings craft documents that were edited elsewhere into the index without a restart. */
export function createCraftFolderWatcher({ craftDir, scanAndReindexCraftKb, log }: CraftFolderWatcherNeeds) {
  const watcher = createDebouncedFolderWatcher({
    name: "craft KB watcher",
    unavailable: "craft KB watcher unavailable - startup scan + manual rebuild still work",
    failed: "craft KB watcher: debounced reindex failed - continuing",
    concerns: (path) => path === undefined || /\.md$/i.test(path),
    act: scanAndReindexCraftKb,
    log,
  });
  return {
    startCraftKbWatcher(): void {
      try {
        mkdirSync(craftDir, { recursive: true });
      } catch (err) {
        log.warn({ err, dir: craftDir }, "craft KB watcher: cannot create user dir - skipping watch");
        return;
      }
      watcher.start(craftDir);
    },
    stopCraftKbWatcher: watcher.stop,
  };
}
