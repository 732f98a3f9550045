import {
  clampStoryTime,
  isRecord,
  PENDING_CHAPTER_SENTINEL,
  parseJson,
  type SceneGraph,
  type SceneNode,
} from "@tessary/shared-contracts";
import { episodeLookups, hasChapterShadows, resolveSceneChapterRange, storedEpisodes } from "./scene-chapters";

/** The data type that a dragged scene carries. */
export const SCENE_DRAG_MIME = "application/x-brimel-scene-drag";

export interface SceneDragPayload {
  nodeId: string;
}

export const encodeDragPayload = (payload: SceneDragPayload): string => JSON.stringify(payload);

/** Undefined for another program's drag. */
export function decodeDragPayload(text: string): SceneDragPayload | undefined {
  const payload = parseJson(text);
  return isRecord(payload) && typeof payload.nodeId === "string" ? { nodeId: payload.nodeId } : undefined;
}

/** Moves a scene into a chapter. As with all functions here, the same graph comes back when nothing changes. */
export function applyChapterDrop(graph: SceneGraph, sceneId: string, chapter: number): SceneGraph {
  return Number.isFinite(chapter) ? moveToChapter(graph, sceneId, clampStoryTime(chapter)) : graph;
}

/** Takes a scene out of its chapter. */
export const applyPendingDrop = (graph: SceneGraph, sceneId: string): SceneGraph =>
  moveToChapter(graph, sceneId, PENDING_CHAPTER_SENTINEL);

const moveToChapter = (graph: SceneGraph, sceneId: string, chapter: number): SceneGraph =>
  changeScene(graph, sceneId, (scene) => {
    const { presentationOrder: order } = scene;
    if (!order || (order.chapter === chapter && !hasChapterShadows(scene))) return scene;
    return { ...withoutShadows(scene), presentationOrder: { ...order, chapter } };
  });

/** Publishes a scene across all chapters from `first` to `last`. Each of them needs an episode. */
export function applyResizeSpanRange(
  graph: SceneGraph,
  sceneId: string,
  first: number,
  last: number,
  episodeOutlines: unknown,
): SceneGraph {
  const [colStart, colEnd] = [Math.floor(first), Math.floor(last)];
  if (!Number.isFinite(colStart) || !Number.isFinite(colEnd) || colStart < 0 || colEnd < colStart) return graph;
  const [byId, byIndex] = episodeLookups(storedEpisodes(episodeOutlines));
  const episodeIds: string[] = [];
  for (let column = colStart; column <= colEnd; column++) {
    const episode = byIndex.get(column);
    if (!episode) return graph;
    episodeIds.push(episode.id);
  }

  return changeScene(graph, sceneId, (scene) => {
    const present = resolveSceneChapterRange(scene, byId, byIndex);
    if (!present || (present.colStart === colStart && present.colEnd === colEnd)) return scene;
    const order = { chapter: colStart, pos: 0 };
    // It keeps its place in the first chapter, unless that is another one now.
    if (present.colStart === colStart) order.pos = clampStoryTime(scene.presentationOrder?.pos);
    const spans = episodeIds.map((episodeId, place) => ({ episodeId, pos: place === 0 ? order.pos : 0 }));
    return {
      ...withoutShadows(scene),
      presentationOrder: order,
      ...(spans.length > 1 && { presentationSpans: spans }),
    };
  });
}

function changeScene(graph: SceneGraph, sceneId: string, change: (scene: SceneNode) => SceneNode): SceneGraph {
  const nodes = graph.nodes.map((scene) => (scene.id === sceneId ? change(scene) : scene));
  return nodes.some((scene, place) => scene !== graph.nodes[place]) ? { ...graph, nodes } : graph;
}

function withoutShadows({ presentationSpans, episodeId, ...scene }: SceneNode): SceneNode {
  return scene;
}

/** A chapter column as it is drawn, in pixels of the screen. */
export interface ColumnRect {
  index: number;
  left: number;
  width: number;
}

/** The chapter column under a pointer. Undefined in a gap and beside the columns. */
export function columnIndexFromRects(rects: readonly ColumnRect[], x: number): number | undefined {
  return rects
    .filter(({ index, left, width }) => Number.isInteger(index) && Number.isFinite(left) && Number.isFinite(width))
    .toSorted((a, b) => a.left - b.left)
    .find(({ left, width }) => left <= x && x < left + width)?.index;
}
