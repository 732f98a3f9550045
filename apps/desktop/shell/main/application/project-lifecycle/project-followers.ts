import type { LaneWatchers } from "../../library/materials/lane-watchers";
import type { IndexWatchers } from "../../story/story-index/index-watchers";

/** What keeps an index in step with the files of the open project. */
export interface ProjectFollower {
  name: string;
  start(projectDir: string): void;
  stop(): void;
  stopWarning: string;
}

/** The one list of them, for the opening and closing of projects and for the end of the application. */
export function projectFollowers(
  watchers: IndexWatchers,
  materialWatchers: Pick<LaneWatchers, "startProjectMaterialWatcher" | "stopProjectMaterialWatcher">,
): readonly ProjectFollower[] {
  return [
    {
      name: "asset card watcher",
      start: watchers.startAssetCardsWatcher,
      stop: watchers.stopAssetCardsWatcher,
      stopWarning: "stopAssetCardsWatcher on quit failed",
    },
    {
      name: "settings document watcher",
      start: watchers.startSettingMdWatcher,
      stop: watchers.stopSettingMdWatcher,
      stopWarning: "stopSettingMdWatcher on quit failed",
    },
    {
      name: "chapter watcher",
      start: watchers.startChapterChunkWatcher,
      stop: watchers.stopChapterChunkWatcher,
      stopWarning: "stopChapterChunkWatcher on quit failed",
    },
    {
      name: "material watcher",
      start: materialWatchers.startProjectMaterialWatcher,
      stop: materialWatchers.stopProjectMaterialWatcher,
      stopWarning: "stopProjectMaterialWatcher on quit failed",
    },
  ];
}
