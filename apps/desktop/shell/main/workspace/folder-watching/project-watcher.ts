import { resolve } from "node:path";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { toRelPath } from "../../ground/path-safety/project-paths";
import { createSelfWrites } from "./self-writes";
import { type FolderWatch, watchDir } from "./watch-dir";

/** A sync tool changes thousands of files in one go: the pages hear of them once it pauses this long. */
const QUIET_PERIOD_MS = 300;

export interface ProjectWatcherNeeds {
  toolEvents: Pick<ToolEvents, "notifyUI">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

export type ProjectWatcher = ReturnType<typeof createProjectWatcher>;

/** Tells the pages about edits made outside the application in the one project folder that is open. */
export function createProjectWatcher({ toolEvents, allowedPaths, log }: ProjectWatcherNeeds) {
  const { registerSelfWrite, isSelfWrite } = createSelfWrites();
  const pendingPaths = new Set<string>();
  let isAnyPathPending = false;
  let watched: { folder: string; watch: FolderWatch } | undefined;
  let timer: NodeJS.Timeout | undefined;

  const forgetChanges = () => {
    pendingPaths.clear();
    isAnyPathPending = false;
  };

  const unwatchProject = () => {
    clearTimeout(timer);
    forgetChanges();
    watched?.watch.close().catch((err) => log.debug({ err }, "project watcher did not close"));
    watched = undefined;
  };

  const reportChanges = (projectPath: string) => {
    const paths = isAnyPathPending ? [] : [...pendingPaths];
    forgetChanges();
    toolEvents.notifyUI({ type: "file:changed", projectPath, path: paths[0] ?? "", paths });
  };

  const noteChange = (folder: string, name: string | undefined) => {
    if (name === undefined) isAnyPathPending = true;
    else if (isSelfWrite(resolve(folder, name))) return;
    else pendingPaths.add(toRelPath(name));
    clearTimeout(timer);
    timer = setTimeout(reportChanges, QUIET_PERIOD_MS, folder);
  };

  return {
    /** Watching another folder ends the watch of the former one, with what it had not yet reported. */
    watchProject(projectDir: string): void {
      allowedPaths.assertSafePath(projectDir);
      const folder = resolve(projectDir);
      if (watched?.folder === folder) return;
      unwatchProject();
      try {
        const watch = watchDir(folder, (_change, name) => noteChange(folder, name));
        watch.on("error", (err) => {
          log.warn({ projectDir: folder, err }, "project watcher error");
          unwatchProject();
        });
        watched = { folder, watch };
      } catch (err) {
        log.warn({ projectDir: folder, err }, "project watcher unavailable");
      }
    },
    unwatchProject,
    registerSelfWrite,
  };
}
