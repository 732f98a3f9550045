/*
 * Turns the drop of a scene on a chapter into a new graph. A drop on a chapter that is not built
 * is refused first. A wide scene is then shifted as a whole and keeps its length; a narrow one is
 * either put before a sibling of the same chapter or just moved into the chapter. Chapter ranges
 * are resolved from the episode outlines, so those must belong to the same state as the graph.
 */
import type { SceneGraph, SceneNode } from "@tessary/shared-contracts";
import { applyChapterDrop, applyResizeSpanRange } from "../../store/scene-graph/chapter-drop";
import {
  type EpisodesByIndex,
  episodeLookups,
  episodeTrackCountOf,
  resolveSceneChapterRange,
  storedEpisodes,
} from "../../store/scene-graph/scene-chapters";

interface SlotDrop {
  nodeId: string;
  targetChapter: number;
  siblingId?: string;
  originColumn?: number;
}

/** The same graph comes back when nothing changes. */
export function applyWorkbenchSlotDrop(
  graph: SceneGraph,
  { nodeId, targetChapter: target, siblingId, originColumn }: SlotDrop,
  episodeOutlines: readonly unknown[],
): SceneGraph {
  const lookups = episodeLookups(storedEpisodes(episodeOutlines));
  const [, byIndex] = lookups;
  const rangeOf = (scene: SceneNode | undefined) => scene && resolveSceneChapterRange(scene, ...lookups);
  if (!byIndex.has(target)) return graph;

  const range = rangeOf(graph.nodes.find(({ id }) => id === nodeId));
  if (range && range.colEnd > range.colStart) {
    // One less than the number of chapters, as both ends count: 2 to 4 gives 2.
    const length = range.colEnd - range.colStart;
    if (originColumn === undefined && range.colStart <= target && target <= range.colEnd) return graph;
    // The scene moves by as many chapters as the pointer did: 2 to 4, taken at 3 and dropped on 5,
    // wants to start at 4. Without an origin the target itself becomes the start.
    const wanted = originColumn === undefined ? target : range.colStart + target - originColumn;
    if (wanted === range.colStart) return graph;
    const start = nearestBuiltStart(byIndex, wanted, length, episodeTrackCountOf(episodeOutlines) - 1);
    return applyResizeSpanRange(graph, nodeId, start, start + length, episodeOutlines);
  }

  const sibling = rangeOf(graph.nodes.find(({ id }) => id === siblingId));
  // Wide scenes have returned above, so here the dragged one covers a single chapter at most. The
  // sibling must lie wholly in the target chapter, or the drop counts as one on the chapter.
  const isReorder =
    siblingId !== undefined &&
    siblingId !== nodeId &&
    range?.colStart === target &&
    sibling?.colStart === target &&
    sibling.colEnd === target;
  return isReorder
    ? applyWithinChapterDrop(graph, nodeId, siblingId, episodeOutlines)
    : applyChapterDrop(graph, nodeId, target);
}

/** Where a wide scene can begin: as near to the wanted chapter as the end of the plan allows, and left of missing chapters. */
function nearestBuiltStart(byIndex: EpisodesByIndex, wanted: number, length: number, lastBuilt: number): number {
  // The wanted start can be negative: 2 to 4, taken at 4 and dropped on 0, gives −2 and is held at
  // 0. The inner maximum covers a plan shorter than the scene.
  let start = Math.min(Math.max(0, wanted), Math.max(0, lastBuilt - length));
  while (start > 0 && !intervalAllBuilt(byIndex, start, length)) start--;
  return start;
}

function intervalAllBuilt(byIndex: EpisodesByIndex, start: number, length: number): boolean {
  for (let chapter = start; chapter <= start + length; chapter++) if (!byIndex.has(chapter)) return false;
  return true;
}

/** Puts a scene right before another one of its chapter, and numbers the scenes there anew. Wide scenes take no part. */
export function applyWithinChapterDrop(
  graph: SceneGraph,
  draggedId: string,
  targetId: string,
  episodeOutlines: readonly unknown[],
): SceneGraph {
  const lookups = episodeLookups(storedEpisodes(episodeOutlines));
  const dragged = graph.nodes.find(({ id }) => id === draggedId);
  const target = graph.nodes.find(({ id }) => id === targetId);
  const chapter = dragged && resolveSceneChapterRange(dragged, ...lookups)?.colStart;
  // The first comparison also catches two unknown ids, as both are then undefined.
  if (dragged === target || !dragged?.presentationOrder || !target?.presentationOrder || chapter === undefined) {
    return graph;
  }

  // The filter makes a new array, so sorting leaves the graph's own order alone. Scenes with equal
  // pos stay in graph order.
  const siblings = graph.nodes
    .filter((scene) => {
      const range = resolveSceneChapterRange(scene, ...lookups);
      return range?.colStart === chapter && range.colEnd === chapter;
    })
    .sort((a, b) => (a.presentationOrder?.pos ?? 0) - (b.presentationOrder?.pos ?? 0));
  if (!siblings.includes(dragged) || !siblings.includes(target)) return graph;

  const others = siblings.filter((scene) => scene !== dragged);
  // The index is taken after the removal: with A dropped on C, C is at 1 among B and C, which
  // gives B, A, C.
  const order = others.toSpliced(others.indexOf(target), 0, dragged);
  const positions = new Map(order.map(({ id }, pos) => [id, pos]));
  const nodes = graph.nodes.map((scene) => {
    const pos = positions.get(scene.id);
    const { presentationOrder } = scene;
    // Scenes that keep their pos keep their object. Numbering closes gaps, so 0, 5, 9 become 0, 1,
    // 2 even where the order stays.
    if (pos === undefined || !presentationOrder || presentationOrder.pos === pos) return scene;
    return { ...scene, presentationOrder: { ...presentationOrder, pos } };
  });
  // `map` has built a new array in any case, so only a comparison scene by scene tells whether
  // something changed.
  return nodes.some((scene, place) => scene !== graph.nodes[place]) ? { ...graph, nodes } : graph;
}
