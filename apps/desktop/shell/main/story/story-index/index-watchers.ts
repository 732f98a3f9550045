/*
 * Turns file changes in the open project into calls on the story index, through three debounced
 * folder watchers. Each watcher first decides by path whether a change concerns it, then acts once
 * for a whole burst. Asset cards and settings documents are read anew as a whole, so their
 * watchers remember nothing about the paths. The chapter watcher collects the changed ids between
 * `concerns` and `act`, and falls back to a full rebuild when a change comes without a path.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { ResolvedModel } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createWorkQueues } from "../../ground/work-queues";
import {
  createDebouncedFolderWatcher,
  type DebouncedFolderWatcher,
} from "../../workspace/folder-watching/debounced-folder-watcher";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { askOnce } from "./ask-once";
import { findRenewableProject } from "./renewable-projects";
import type { StoryIndex } from "./story-index";

export interface IndexWatchersNeeds {
  storyIndex: Pick<
    StoryIndex,
    "reindexAssetCards" | "reindexAllSettingMd" | "reindexChapter" | "rebuildChapterChunks" | "takeProjectSnapshot"
  >;
  projectRepository: Pick<ProjectRepository, "getProject">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

export type IndexWatchers = ReturnType<typeof createIndexWatchers>;

/** Keep the index of the open project in step with its files, whoever changes them. */
export function createIndexWatchers(needs: IndexWatchersNeeds) {
  const { storyIndex, allowedPaths, log } = needs;

  const assetCards = createDebouncedFolderWatcher({
    name: "asset_cards watcher",
    unavailable: "asset_cards watcher unavailable - backfill scan + manual rebuild still work",
    failed: "asset_cards watcher: debounced reindex failed - continuing",
    // A missing path means that the change could not be named, so it has to count as one that
    // concerns this watcher.
    concerns: (path) => path === undefined || path === "project.yaml",
    act: (projectDir) => storyIndex.reindexAssetCards(projectDir),
    log,
  });
  const settingDocuments = createDebouncedFolderWatcher({
    name: "setting_md watcher",
    unavailable: "setting_md watcher unavailable - backfill scan + manual rebuild still work",
    failed: "setting_md watcher: debounced reindex failed - continuing",
    // Matches at any depth below "settings/" and in either case, so "settings/人物/林风.MD" counts and
    // "settings/a.txt" does not.
    concerns: (path) => path === undefined || /^settings\/.*\.md$/is.test(path),
    act: (projectDir) => storyIndex.reindexAllSettingMd(projectDir),
    log,
  });
  const chapterChunks = createChapterChunkWatcher(needs);

  const startIn = (watcher: DebouncedFolderWatcher) => (projectDir: string) => {
    // Must come before `start`: a refused folder then throws while the present watch and its
    // pending changes stay as they are.
    allowedPaths.assertSafePath(projectDir);
    watcher.start(projectDir);
  };
  return {
    startAssetCardsWatcher: startIn(assetCards),
    stopAssetCardsWatcher: assetCards.stop,
    startSettingMdWatcher: startIn(settingDocuments),
    stopSettingMdWatcher: settingDocuments.stop,
    startChapterChunkWatcher: startIn(chapterChunks),
    stopChapterChunkWatcher: chapterChunks.stop,
  };
}

/** Reads anew the chapters that changed, or all of them when it cannot be told which. */
function createChapterChunkWatcher(needs: IndexWatchersNeeds): DebouncedFolderWatcher {
  const { storyIndex, projectRepository, resolveEmbeddingModel, log } = needs;
  const enqueueWork = createWorkQueues();
  // Filled by `concerns` and emptied by `act` or `forget`. Being a set, it holds a chapter that
  // was saved several times in a burst just once.
  const pendingChapters = new Set<string>();
  let allPending = false;

  const forget = () => {
    pendingChapters.clear();
    allPending = false;
  };

  const reindex = async (projectDir: string, chapterIds: readonly string[] | "all") => {
    // Looked up when the work runs, not when the change is seen. A folder without such a project
    // is logged and skipped, and its collected changes are not kept for later.
    const projectId = findRenewableProject(projectRepository, projectDir)?.projectId;
    if (projectId === undefined) {
      log.warn({ projectDir }, "chapter chunk watcher: project not registered - skipping reindex batch");
      return;
    }
    if (chapterIds === "all") {
      await storyIndex.rebuildChapterChunks(projectId, projectDir);
      return;
    }
    // Made once per batch and handed to each chapter, so that all of them share one `askOnce`
    // resolver and one snapshot of the project.
    const options = {
      resolveModel: askOnce(resolveEmbeddingModel),
      snapshot: storyIndex.takeProjectSnapshot(projectDir),
    };
    for (const chapterId of chapterIds) {
      // Another program may have changed the whole book at once, and the author writes on.
      await nextTurn();
      // Caught per chapter, so that one unreadable chapter does not keep the rest of the batch
      // from being indexed.
      try {
        await storyIndex.reindexChapter(projectId, projectDir, chapterId, options);
      } catch (err) {
        log.warn({ projectId, chapterId, err }, "chapter chunk watcher: per-chapter reindex failed - continuing");
      }
    }
  };

  return createDebouncedFolderWatcher({
    name: "chapter chunk watcher",
    unavailable: "chapter chunk watcher unavailable - open-project backfill + summary-linked reindex still work",
    failed: "chapter chunk watcher: reindex work failed - continuing",
    // Does more than answer: it also records what changed, and `act` depends on that. After
    // "chapters/a.md" and then a change without a path, the set holds "a" and `allPending` is
    // true, and `act` chooses "all".
    concerns(path) {
      const chapterId = path === undefined ? undefined : chapterIdOfWatcherFilename(path);
      if (path === undefined) allPending = true;
      else if (chapterId === undefined) return false;
      else pendingChapters.add(chapterId);
      return true;
    },
    act(projectDir) {
      // Copied into a sorted array before `forget` clears the set. The queued work may start later
      // and must not read the shared state.
      const chapterIds = allPending ? "all" : [...pendingChapters].sort();
      // Comes before the work is queued, so a chapter that changes while the batch runs is
      // collected for the next one and not wiped out at the end of this one.
      forget();
      // The queue is keyed by the folder.
      return enqueueWork(projectDir, () => reindex(projectDir, chapterIds));
    },
    forget,
    log,
  });
}

function chapterIdOfWatcherFilename(path: string): string | undefined {
  // Takes files directly in "chapters/" with at least one character before the ending:
  // "chapters/ch-1.md" gives "ch-1", while "chapters/sub/a.md" and "chapters/.md" give undefined.
  return /^chapters\/([^/]+)\.md$/is.exec(path)?.[1];
}
