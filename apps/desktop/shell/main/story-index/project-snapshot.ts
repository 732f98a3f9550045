import { episodesByChapter, type ProjectDocument, resolveChapterIdForEpisode } from "@tessary/shared-contracts";
import { askOnce } from "./ask-once";

export interface EpisodeOfChapter {
  episodeId?: string;
  /** Counted from 0; null when the chapter belongs to no episode. */
  episodeIndex: number | null;
}

export type ProjectSnapshot = ReturnType<typeof createProjectSnapshot>;

/**
 * A project's document as one run of an index sees it. It is loaded at the first question, and only then: a document of
 * thousands of chapters takes a second.
 */
export function createProjectSnapshot(projectDir: string, loadProject: (projectDir: string) => ProjectDocument | null) {
  const document = askOnce(() => loadProject(projectDir));

  /** Which chapter is which episode. Nothing when that cannot be told: the index then does without. */
  const loadEpisodeChapterIndex = askOnce(() => {
    try {
      const { episode_outlines: episodes, novel } = document() ?? {};
      if (!episodes || !novel) return undefined;
      return { episodes, chapters: novel.chapters, episodeOf: episodesByChapter(episodes, novel.chapters) };
    } catch {
      // Whoever needs more of the document hears of it there.
      return undefined;
    }
  });

  return {
    projectDir,
    /** Null when there is none. Throws when it cannot be read. */
    document,

    resolveEpisodeMetaForChapter(chapterId: string): EpisodeOfChapter {
      const episode = loadEpisodeChapterIndex()?.episodeOf.get(chapterId);
      return episode ? { episodeId: episode.id, episodeIndex: episode.index } : { episodeIndex: null };
    },

    resolveChapterIdForEpisode(episodeId: string): string | undefined {
      const { episodes, chapters } = loadEpisodeChapterIndex() ?? {};
      return resolveChapterIdForEpisode(episodes, chapters, episodeId);
    },
  };
}
