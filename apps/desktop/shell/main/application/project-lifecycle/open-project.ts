import { resolve } from "node:path";
import { cancelBgTasksForProject } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { Materials } from "../../library/materials/materials";
import type { IndexWatchers } from "../../story/story-index/index-watchers";
import { findRenewableProject } from "../../story/story-index/renewable-projects";
import type { StoryIndex } from "../../story/story-index/story-index";
import type { ProjectWatcher } from "../../workspace/folder-watching/project-watcher";
import { rememberProjectRoot } from "../../workspace/local-history/find-project-root";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { projectFollowers } from "./project-followers";

export interface OpenProjectNeeds {
  projectWatcher: Pick<ProjectWatcher, "watchProject" | "unwatchProject">;
  indexWatchers: IndexWatchers;
  storyIndex: Pick<StoryIndex, "reindexAssetCards" | "reindexAllSettingMd" | "rebuildChapterChunks">;
  materials: Pick<Materials, "watchers" | "materialIndexer">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

export type OpenProject = ReturnType<typeof createOpenProject>;

/** The page reads the document and all chapters first. The author waits for those, and for the index nobody does. */
const INDEX_AFTER_MS = 2000;

/** Follows the files of the one project that the author has open. */
export function createOpenProject(needs: OpenProjectNeeds) {
  const { projectWatcher, indexWatchers, storyIndex, materials, projectRepository, toolEvents, log } = needs;
  const followers = projectFollowers(indexWatchers, materials.watchers);
  let openFolder: string | undefined;
  let indexing: NodeJS.Timeout | undefined;
  /** Every folder since the last `unwatchProject`: agents may still be at work in those that were open before. */
  const watchedProjectDirs = new Set<string>();

  const indexAssetCards = async (projectPath: string) => {
    const event = { type: "tessary:indexed", kind: "asset_cards", projectPath } as const;
    try {
      const { reindexed: count } = await storyIndex.reindexAssetCards(projectPath);
      if (count > 0) toolEvents.notifyUI({ ...event, count, status: "success" });
    } catch (err) {
      log.warn({ err, projectDir: projectPath }, "asset_cards open-project backfill failed — continuing");
      toolEvents.notifyUI({ ...event, count: 0, status: "error", message: errorMessage(err) });
    }
  };

  const cancelTasks = (projectPath: string) => {
    const cancelled = cancelBgTasksForProject(projectPath);
    if (cancelled > 0) log.info({ projectPath, cancelled }, "project:unwatch cascaded bg task cancellation");
    watchedProjectDirs.delete(projectPath);
  };

  /** Brings the index in line with whatever was changed while the project was closed. */
  const updateIndex = (projectDir: string) => {
    void indexAssetCards(projectDir);
    storyIndex
      .reindexAllSettingMd(projectDir)
      .catch((err) => log.warn({ err, projectDir }, "setting_md open-project backfill failed - continuing"));
    const project = findRenewableProject(projectRepository, resolve(projectDir));
    if (project) {
      storyIndex
        .rebuildChapterChunks(project.projectId, resolve(projectDir))
        .catch((err) => log.warn({ err, projectDir }, "chapter chunk open-project backfill failed - continuing"));
    }
    materials.materialIndexer
      .backfillProjectMaterials(projectDir)
      .catch((err) => log.warn({ err, projectDir }, "material open-project backfill failed - continuing"));
  };

  const stopIndexing = () => clearTimeout(indexing);
  const stopWatching = () => {
    stopIndexing();
    openFolder = undefined;
    projectWatcher.unwatchProject();
    for (const follower of followers) follower.stop();
  };

  return {
    /** Once the database is closed, the index can no longer be brought in line. */
    stopIndexing,

    unwatchProject(): void {
      for (const folder of watchedProjectDirs) cancelTasks(folder);
      stopWatching();
    },

    watchProject(projectDir: string): void {
      projectWatcher.watchProject(projectDir);
      const folder = resolve(projectDir);
      openFolder = folder;
      watchedProjectDirs.add(folder);
      rememberProjectRoot(folder);

      for (const follower of followers) follower.start(projectDir);

      stopIndexing();
      indexing = setTimeout(updateIndex, INDEX_AFTER_MS, projectDir);
    },

    /**
     * A folder that is about to go away would otherwise look like a project whose texts were all deleted. Answers whether
     * the project was open.
     */
    letGoOf(folder: string): boolean {
      const isOpen = openFolder === folder;
      if (isOpen) {
        cancelTasks(folder);
        stopWatching();
      }
      return isOpen;
    },
  };
}
