import { errorMessage } from "@tessary/shared-contracts";
import { type RefreshedStore, refreshChapterList, refreshProjectDocument } from "../../store/project/refresh-document";
import { afterBurst } from "./burst";

const WORD_COUNT_PAUSE_MS = 400;
const CHAPTER_LIST_PAUSE_MS = 300;
const OUTLINE_PAUSE_MS = 300;

/** What the window reads again after its project has changed on the disk. */
export interface EventRefreshes {
  countWords(): void;
  /** `paths`: the files that the event named, inside the project folder. */
  readChapters(paths?: readonly string[]): void;
  readDocument(): void;
  cancel(): void;
}

export function createEventRefreshes(store: RefreshedStore): EventRefreshes {
  const { getState } = store;
  const openPath = () => getState().currentProject?.path;
  /** The files of the burst that is waiting. */
  let changed: { projectPath: string | undefined; paths: string[] } | undefined;

  const wordCount = afterBurst(WORD_COUNT_PAUSE_MS, () => {
    getState()
      .refreshWordCount()
      .catch((error) => console.warn("[tool-events] the words were not counted:", errorMessage(error)));
  });
  const chapterList = afterBurst(CHAPTER_LIST_PAUSE_MS, () => {
    const { projectPath, paths } = changed ?? {};
    changed = undefined;
    // Another project has read its own chapters since.
    if (projectPath && projectPath === openPath()) {
      void refreshChapterList(store, projectPath, paths);
    }
  });
  const outline = afterBurst(OUTLINE_PAUSE_MS, () => {
    const projectPath = openPath();
    if (projectPath) void refreshProjectDocument(store, projectPath, { hydrate: false });
  });

  return {
    countWords: wordCount.schedule,
    readChapters(paths = []) {
      if (changed?.projectPath !== openPath()) changed = undefined;
      changed ??= { projectPath: openPath(), paths: [] };
      changed.paths = changed.paths.concat(paths);
      chapterList.schedule();
    },
    readDocument: outline.schedule,
    cancel() {
      for (const refresh of [wordCount, chapterList, outline]) refresh.cancel();
    },
  };
}
