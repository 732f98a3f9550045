import type { EpisodeOutline, SceneGraph, SceneGraphAction, SceneNode } from "@tessary/shared-contracts";

type Place = Pick<SceneNode, "id" | "storyTime" | "presentationOrder" | "episodeId">;

/**
 * Models say which episode tells a scene, and often no more. Without a place of its own, a new one would stand at the very
 * beginning of the story, and one that is moved where it was: it comes last in its chapter.
 */
export function placeScenes(
  { nodes }: SceneGraph,
  actions: readonly SceneGraphAction[],
  episodes: readonly EpisodeOutline[] = [],
): SceneGraphAction[] {
  const chapterOf = new Map(episodes.map(({ id, index }) => [id, index]));
  // Episodes that have moved up for a new one did not take the places of their scenes along.
  const placeOf = ({ id, storyTime, presentationOrder: order, episodeId = "" }: SceneNode): Place => {
    return {
      id,
      storyTime,
      episodeId,
      presentationOrder: { ...order, chapter: chapterOf.get(episodeId) ?? order.chapter },
    };
  };
  const places = new Map(nodes.map((scene) => [scene.id, placeOf(scene)]));
  return actions.map((action) => {
    if (action.op !== "add_scene" && action.op !== "update_scene") return action;
    const { scene } = action;
    const chapter = chapterOf.get(scene.episodeId ?? "");
    const stored = places.get(scene.id);
    if (chapter === undefined || (action.op === "update_scene" && !stored)) return action;
    const known = stored && isPlaced(stored) ? stored : undefined;
    if (known && (scene.presentationOrder || known.presentationOrder.chapter === chapter)) return action;

    places.delete(scene.id);
    const last = lastUntil(chapter, places.values());
    const pos = last?.presentationOrder.chapter === chapter ? last.presentationOrder.pos + 1 : 0;
    const { storyTime = known?.storyTime ?? last?.storyTime ?? 0, presentationOrder = { chapter, pos } } = scene;
    const placed = { ...scene, storyTime, presentationOrder };
    places.set(scene.id, placed);
    return { ...action, scene: placed };
  });
}

/** The scene that the reader meets last, up to the end of a chapter. */
function lastUntil(chapter: number, places: Iterable<Place>): Place | undefined {
  let last: Place | undefined;
  for (const place of places) {
    const { presentationOrder: order } = place;
    const known = last?.presentationOrder ?? { chapter: 0, pos: 0 };
    const isLater = order.chapter > known.chapter || (order.chapter === known.chapter && order.pos >= known.pos);
    if (order.chapter <= chapter && isLater) last = place;
  }
  return last;
}

/** A scene that was added without a word on its place stands at the beginning, and in no episode. */
const isPlaced = ({ episodeId, storyTime, presentationOrder: { chapter, pos } }: Place): boolean =>
  Boolean(episodeId || storyTime || chapter || pos);
