import { isRecord, listOf, type SceneNode } from "@tessary/shared-contracts";

/** More than any serial has: a stray number must not make the page endless. */
export const MAX_CHAPTER_TRACKS = 10_000;

/** A scene as it is stored. Whoever wrote it may have left out anything but its id. */
export type StoredScene = Pick<SceneNode, "id"> & Partial<SceneNode>;

export interface StoredEpisode {
  id: string;
  /** The number of its chapter, from 0. */
  index: number;
  title: string;
}

/** Both columns included. */
export interface SceneChapterRange {
  colStart: number;
  colEnd: number;
}

export type EpisodesById = ReadonlyMap<string, StoredEpisode>;
export type EpisodesByIndex = ReadonlyMap<number, StoredEpisode>;

export const chapterInBounds = (chapter: number): boolean =>
  Number.isInteger(chapter) && chapter >= 0 && chapter < MAX_CHAPTER_TRACKS;

/** The episodes that have a number, in stored order. */
export const storedEpisodes = (episodeOutlines: unknown): StoredEpisode[] =>
  listOf(episodeOutlines).filter(
    (episode): episode is StoredEpisode & Record<string, unknown> =>
      isRecord(episode) && typeof episode.id === "string" && Number.isFinite(episode.index),
  );

/** Of two episodes with the same id or number, the later one is found. */
export const episodeLookups = (episodes: readonly StoredEpisode[]): [EpisodesById, EpisodesByIndex] => [
  new Map(episodes.map((episode) => [episode.id, episode])),
  new Map(episodes.map((episode) => [episode.index, episode])),
];

/** How many chapter columns the outlines need, gaps included. */
export function episodeTrackCountOf(episodeOutlines: unknown): number {
  const chapters = storedEpisodes(episodeOutlines).map(({ index }) => Math.floor(index));
  return chapters.filter(chapterInBounds).reduce((count, chapter) => Math.max(count, chapter + 1), 0);
}

/** The chapters in which a scene is published. Undefined while it waits for one. */
export function resolveSceneChapterRange(
  scene: Partial<SceneNode>,
  byId: EpisodesById,
  byIndex: EpisodesByIndex,
): SceneChapterRange | undefined {
  if (scene.presentationSpans) {
    const chapters = listOf(scene.presentationSpans)
      .filter(isRecord)
      .map((span) => byId.get(span.episodeId as string)?.index)
      .filter((index) => index !== undefined);
    if (chapters.length > 0) return { colStart: Math.min(...chapters), colEnd: Math.max(...chapters) };
  }
  const episode = byId.get(scene.episodeId ?? "") ?? byIndex.get(scene.presentationOrder?.chapter ?? Number.NaN);
  return episode && { colStart: episode.index, colEnd: episode.index };
}

/** Both override the chapter of the scene's `presentationOrder`. */
export const hasChapterShadows = (scene: Partial<SceneNode>): boolean =>
  scene.presentationSpans !== undefined || scene.episodeId !== undefined;
