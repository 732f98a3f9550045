import type { ProjectDocument } from "@tessary/shared-contracts";
import { episodePairsOf } from "../../workspace/project-document/episode-pairs";
import { askOnce } from "./ask-once";

/** Null when the folder has no document. Rejects when it cannot be read. */
export type LoadProject = (projectDir: string) => Promise<ProjectDocument | null>;

export interface EpisodeOfChapter {
  episodeId?: string;
  /** Counted from 0; null when the chapter belongs to no episode. */
  episodeIndex: number | null;
}

export type ProjectSnapshot = ReturnType<typeof createProjectSnapshot>;

/** Which chapter is which episode, as one run of an index sees it. The project's document is loaded once, when needed. */
export function createProjectSnapshot(projectDir: string, loadProject: LoadProject) {
  /** Nothing when that cannot be told: the index then does without. */
  const loadPairs = askOnce(async () => {
    try {
      const document = await loadProject(projectDir);
      return document ? episodePairsOf(document) : undefined;
    } catch {
      // Whoever needs more of the document hears of it there.
      return undefined;
    }
  });

  return {
    async resolveEpisodeMetaForChapter(chapterId: string): Promise<EpisodeOfChapter> {
      const { indexOf, episodeOf } = (await loadPairs()) ?? {};
      const episodeId = episodeOf?.get(chapterId);
      const episodeIndex = indexOf?.get(episodeId ?? "");
      return episodeIndex === undefined ? { episodeIndex: null } : { episodeId, episodeIndex };
    },

    chapterOfEpisode: async (episodeId: string): Promise<string | undefined> =>
      (await loadPairs())?.chapterOf.get(episodeId),
  };
}
