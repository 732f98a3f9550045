import type { PromiseBeat, SceneNode } from "@tessary/shared-contracts";

export interface ChapterPlace {
  episodeId: string;
  /** Null for a chapter without a place in the outline. */
  episodeIndex: number | null;
  nextEpisodeId: string | null;
}

/** The beats of promises as they lie around a chapter. */
export function beatsAround(
  beats: readonly PromiseBeat[],
  sceneById: ReadonlyMap<string, SceneNode>,
  indexById: ReadonlyMap<string, number>,
  { episodeId, episodeIndex, nextEpisodeId }: ChapterPlace,
) {
  const placed = beats.map((beat) => {
    const episodeIds = beatEpisodeCandidates(beat, sceneById);
    return { beat, episodeIds, firstIndex: Math.min(...episodeIds.map((id) => indexById.get(id) ?? Infinity)) };
  });
  const select = (belongs: (place: (typeof placed)[number]) => boolean) =>
    placed.filter(belongs).map(({ beat }) => beat);
  const last = episodeIndex ?? -Infinity;
  return {
    chapterBeats: select(({ episodeIds }) => episodeIds.includes(episodeId)),
    beatsNextEpisode: select(({ episodeIds }) => nextEpisodeId !== null && episodeIds.includes(nextEpisodeId)),
    beatsBefore: select(({ firstIndex }) => firstIndex < last),
    beatsThrough: select(({ firstIndex }) => firstIndex <= last),
  };
}

/** A beat counts for its own episode, and for each in which its scene is told. */
function beatEpisodeCandidates(
  { episodeId, sceneRef }: PromiseBeat,
  sceneById: ReadonlyMap<string, SceneNode>,
): string[] {
  const scene = sceneById.get(sceneRef);
  const told = scene?.presentationSpans?.map((span) => span.episodeId) ?? [];
  return [episodeId, scene?.episodeId, ...told].filter((id) => id !== undefined);
}
