/*
 * Works out the actions that remove a chapter and changes nothing itself. Episode indexes and
 * scene chapters are compared with the same number, so the `index` passed in has to be the one
 * that the removed episode holds in `episodes`. Each scene then either waits, moves down, loses a
 * span, or gets no action.
 */
import type { EpisodeAction, EpisodeOutline } from "../story-planning/episode-outlines";
import { type ChapterInsertion, PENDING_CHAPTER_SENTINEL } from "./insert-chapter";
import type { SceneGraphAction } from "./scene-actions";
import type { SceneNode } from "./scene-records";

/**
 * Takes a chapter out of the plan without leaving a gap in its numbers: episodes and scenes behind it move down by one. Its
 * own scenes wait for another chapter.
 */
export function buildRemoveChapterActions(
  scenes: readonly (Pick<SceneNode, "id"> & Partial<SceneNode>)[],
  episodes: readonly Pick<EpisodeOutline, "id" | "index">[],
  { id: removedId, index: removed }: Pick<EpisodeOutline, "id" | "index">,
): ChapterInsertion {
  const later = episodes.filter(({ index }) => index > removed);
  // The new indexes are computed from the list passed in, so no update depends on another having
  // been applied.
  const episodeActions: EpisodeAction[] = [
    { op: "remove_episode", episodeId: removedId },
    ...later.map(
      ({ id, index }): EpisodeAction => ({ op: "update_episode", episodeId: id, patch: { index: index - 1 } }),
    ),
  ];
  const sceneActions = scenes.flatMap((scene): SceneGraphAction[] => {
    const { id, episodeId, presentationSpans, presentationOrder: order } = scene;
    if (!order) return [];
    const spans = presentationSpans?.filter((span) => span.episodeId !== removedId);
    const chapter =
      order.chapter > removed && order.chapter !== PENDING_CHAPTER_SENTINEL ? order.chapter - 1 : order.chapter;
    // Spans decide first, then `episodeId`, and the chapter number only when both are missing. A
    // scene with spans in `ep-1` and `ep-2` thus outlives the removal of `ep-1`.
    const isOwn = spans ? spans.length === 0 : episodeId ? episodeId === removedId : order.chapter === removed;
    if (isOwn) {
      const waiting = { ...order, chapter: PENDING_CHAPTER_SENTINEL };
      // The undefined fields are named on purpose: the update clears them, where leaving them out
      // would keep the old episode.
      return [
        {
          op: "update_scene",
          scene: { id, episodeId: undefined, presentationSpans: undefined, presentationOrder: waiting },
        },
      ];
    }
    const isNarrower = spans !== undefined && spans.length < (presentationSpans?.length ?? 0);
    // With chapter 1 removed, a scene in chapter 0 that loses no span needs no action.
    if (chapter === order.chapter && !isNarrower) return [];
    return [
      {
        op: "update_scene",
        scene: { id, presentationOrder: { ...order, chapter }, ...(isNarrower && { presentationSpans: spans }) },
      },
    ];
  });
  return { episodeActions, sceneActions };
}
