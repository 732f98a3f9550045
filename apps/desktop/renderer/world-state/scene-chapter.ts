/*
 * Finds the chapter that tells a scene first, and the scene's title. The scene graph, the outlines
 * and the chapters are each turned into maps through `oncePerValue`, and a lookup then goes from
 * scene to episodes, to their numbers, to a chapter. Because the maps belong to the value they
 * were built from, changed data should arrive as new objects, not as edits in place.
 */
import { isFilledText, recordOf, recordsIn } from "@tessary/shared-contracts";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { isSceneGraphLike } from "../store/creative-fields/added-scenes";
import { oncePerValue } from "../store/creative-fields/once-per-value";

/** Where a scene is told. */
interface SceneEpisodeLink {
  /**
   * The scene's own episode, then those of its spans; unsorted, and possibly with repeats.
   */
  episodeIds: string[];
  /** For scenes whose episodes have no number. */
  fallbackChapterOrdinal: number | null;
  title: string | undefined;
}

/** The chapter that a press leads to. */
export interface JumpTarget {
  chapter: ChapterRecord;
}

/**
 * Graph and outlines are unknown in shape, so each field is checked before it is used.
 */
interface ToldStory {
  sceneGraph: unknown;
  episodeOutlines: unknown;
  chapters: readonly ChapterRecord[];
}

// Fifty rows ask at once, each time they are drawn, and the story may have ten thousand scenes.

const linksOf = oncePerValue((sceneGraph) => {
  const links = new Map<unknown, SceneEpisodeLink>();
  for (const { id, title, episodeId, presentationSpans, presentationOrder } of recordsIn(recordOf(sceneGraph)?.nodes)) {
    // Of several nodes with the same id, the first counts.
    if (links.has(id)) continue;
    const episodeIds = [episodeId, ...recordsIn(presentationSpans).map((span) => span.episodeId)].filter(isFilledText);
    links.set(id, {
      episodeIds,
      fallbackChapterOrdinal: finiteNumber(recordOf(presentationOrder)?.chapter),
      title: isFilledText(title) ? title : undefined,
    });
  }
  return links;
});

const episodeIndicesOf = oncePerValue((episodeOutlines) => {
  const indices = new Map<string, number>();
  for (const { id, index } of recordsIn(episodeOutlines)) {
    const place = finiteNumber(index);
    // An outline without a finite index is left out, which later removes its episode from the
    // choice.
    if (isFilledText(id) && place !== null) indices.set(id, place);
  }
  return indices;
});

const chapterLookupsOf = oncePerValue((chapters) => {
  const byEpisode = new Map<string | undefined, ChapterRecord>();
  const byPlace = new Map<number, ChapterRecord>();
  for (const chapter of chapters as readonly ChapterRecord[]) {
    byEpisode.set(chapter.episodeId, chapter);
    // A chapter with an episode takes its place from one without, whichever comes first; among
    // chapters without an episode the first one stays.
    if (chapter.episodeId || !byPlace.has(chapter.sortOrder)) byPlace.set(chapter.sortOrder, chapter);
  }
  return { byEpisode, byPlace };
});

/**
 * Numbers only: the string "3" gives null, as NaN does.
 */
const finiteNumber = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

/** The chapter that tells a scene first; null while there is none with a manuscript. */
export function resolveSceneChapterTarget(story: ToldStory & { sceneId: string }): JumpTarget | null {
  const { sceneGraph, episodeOutlines, chapters, sceneId } = story;
  const link = isSceneGraphLike(sceneGraph) ? linksOf(sceneGraph).get(sceneId) : undefined;
  if (!link) return null;
  const indices = Array.isArray(episodeOutlines) ? episodeIndicesOf(episodeOutlines) : undefined;
  const { byEpisode, byPlace } = chapterLookupsOf(chapters);
  // Only numbered episodes compete: e5 at 5 and e3 at 3 give e3. If none is left, `first` is
  // undefined.
  const [first] = link.episodeIds
    .filter((id) => indices?.has(id))
    .sort((one, other) => (indices?.get(one) ?? 0) - (indices?.get(other) ?? 0));
  // The chapter number serves only when no episode is numbered; a numbered episode without a
  // chapter gives null and not the next best. NaN stands for a missing number, as no ordinary
  // `sortOrder` matches it.
  const chapter = first === undefined ? byPlace.get(link.fallbackChapterOrdinal ?? Number.NaN) : byEpisode.get(first);
  // Only the first section is asked for a manuscript.
  return isFilledText(chapter?.sections[0]?.contentFile) ? { chapter } : null;
}

export const makeSceneJumpResolver =
  (story: ToldStory) =>
  (sceneId: string): JumpTarget | null =>
    resolveSceneChapterTarget({ ...story, sceneId });

/**
 * Blank titles were already turned into undefined, so a caller can put its own text after `??`.
 */
export const makeSceneTitleResolver =
  (sceneGraph: unknown) =>
  (sceneId: string): string | undefined =>
    isSceneGraphLike(sceneGraph) ? linksOf(sceneGraph).get(sceneId)?.title : undefined;
