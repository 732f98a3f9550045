import { groupByKey } from "../record-rules/keyed-list";

// An episode of the outline and a chapter of the manuscript belong together when `index` equals `sort_order`. Where that
// is not one to one, there is no answer: a guess would overwrite the wrong chapter.

export interface PlannedEpisode {
  id: string;
  /** Counted from 0. */
  index: number;
}

/** A chapter as the project document lists it; the document may not have been checked yet. */
export interface RegisteredChapter {
  id: string;
  sort_order?: number | null;
}

/** A chapter that the caller named itself wins over the mapping. */
export function resolveChapterIdForEpisode(
  episodeOutlines: readonly PlannedEpisode[] | undefined,
  novelChapters: readonly RegisteredChapter[] | undefined,
  episodeId: string,
  directChapterId?: string,
): string | undefined {
  if (directChapterId) return directChapterId;
  const episode = episodeOutlines?.find(({ id }) => id === episodeId);
  if (!episode) return undefined;
  return onlyOne(novelChapters?.filter((chapter) => chapter.sort_order === episode.index))?.id;
}

export function resolveEpisodeIdForChapter(
  episodeOutlines: readonly PlannedEpisode[] | undefined,
  novelChapters: readonly RegisteredChapter[] | undefined,
  chapterId: string,
): string | undefined {
  const chapter = novelChapters?.find(({ id }) => id === chapterId);
  const episode = onlyOne(episodeOutlines?.filter(({ index }) => index === chapter?.sort_order));
  if (!episode) return undefined;
  return resolveChapterIdForEpisode(episodeOutlines, novelChapters, episode.id) === chapterId ? episode.id : undefined;
}

/** The episode of every chapter that has one, found in one go: a long novel has thousands. */
export function episodesByChapter<Episode extends PlannedEpisode>(
  episodeOutlines: readonly Episode[],
  novelChapters: readonly RegisteredChapter[],
): Map<string, Episode> {
  const chaptersAt = groupByKey(novelChapters, ({ sort_order }) => sort_order);
  const episodesById = groupByKey(episodeOutlines, ({ id }) => id);
  const episodes = new Map<string, Episode>();
  for (const [index, episodesAt] of groupByKey(episodeOutlines, (episode) => episode.index)) {
    const chapter = onlyOne(chaptersAt.get(index));
    const episode = onlyOne(episodesAt);
    if (chapter && episode && episodesById.get(episode.id)?.[0] === episode) episodes.set(chapter.id, episode);
  }
  return episodes;
}

export function countChaptersAtSortOrder(
  novelChapters: readonly RegisteredChapter[] | undefined,
  index: number,
): number {
  return novelChapters?.filter((chapter) => chapter.sort_order === index).length ?? 0;
}

function onlyOne<Item>(items: readonly Item[] | undefined): Item | undefined {
  return items?.length === 1 ? items[0] : undefined;
}
