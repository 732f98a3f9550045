import { computeChapterSceneWindow, type SceneGraph, type StoryTimeWindow } from "@tessary/shared-contracts";
import { indexByEpisodeId } from "./episode-order";

/**
 * Between which story times the chapter takes place: those of its scenes. Without any it follows the nearest earlier chapter
 * that has some, and a story without scenes stands at 0.
 */
export function chapterStoryTimes(
  sceneGraph: SceneGraph | undefined,
  episodeOutlines: unknown,
  episodeId: string | undefined,
): StoryTimeWindow {
  const own = computeChapterSceneWindow(sceneGraph, episodeId);
  if (own) return own;
  const indexes = indexByEpisodeId(episodeOutlines);
  const index = indexes.get(episodeId ?? "") ?? Number.NEGATIVE_INFINITY;
  const earlier = [...indexes].filter(([, other]) => other < index).sort(([, one], [, other]) => other - one);
  const staged = new Set(
    sceneGraph?.nodes.flatMap(({ episodeId, presentationSpans = [] }) => [
      episodeId,
      ...presentationSpans.map((span) => span.episodeId),
    ]),
  );
  const [previous] = earlier.find(([id]) => staged.has(id)) ?? [];
  const last = computeChapterSceneWindow(sceneGraph, previous)?.max ?? 0;
  return { min: last, max: last };
}
