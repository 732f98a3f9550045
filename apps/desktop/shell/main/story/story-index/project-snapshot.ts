import { episodesByChapter, type ProjectDocument, resolveChapterIdForEpisode } from "@tessary/shared-contracts";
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
  const loadEpisodeChapterIndex = askOnce(async () => {
    try {
      const { episode_outlines: episodes, novel } = (await loadProject(projectDir)) ?? {};
      if (!episodes || !novel) return undefined;
      return { episodes, chapters: novel.chapters, episodeOf: episodesByChapter(episodes, novel.chapters) };
    } catch {
      // Whoever needs more of the document hears of it there.
      return undefined;
    }
  });

  return {
    async resolveEpisodeMetaForChapter(chapterId: string): Promise<EpisodeOfChapter> {
      const episode = (await loadEpisodeChapterIndex())?.episodeOf.get(chapterId);
      return episode ? { episodeId: episode.id, episodeIndex: episode.index } : { episodeIndex: null };
    },

    async resolveChapterIdForEpisode(episodeId: string): Promise<string | undefined> {
      const { episodes, chapters } = (await loadEpisodeChapterIndex()) ?? {};
      return resolveChapterIdForEpisode(episodes, chapters, episodeId);
    },
  };
}
