/*
 * Turns drag events over a grid into moves of a scene between chapters. During a drag, placeOf
 * decides whether the spot takes the scene, and the cell that would take it carries the
 * data-drop-target mark. A drop parks the scene or hands it to dropInChapter, by default
 * dropOnChapter, which builds the changed graph inside editSceneGraph.
 */
import type { DragEvent } from "react";
import { applyChapterDrop } from "../../store/scene-graph/chapter-drop";
import { episodeLookups, resolveSceneChapterRange, storedEpisodes } from "../../store/scene-graph/scene-chapters";
import { parkScene, placeInChapter } from "../chapter-edits";
import { acceptSceneDrag, droppedSceneId, refuseSceneDrag } from "../scene-drag";
import { editSceneGraph, readEpisodes } from "../scene-graph-edit";

/** What lies under a drag: a chapter, the waiting scenes, or a place that takes none. */
export type DropPlace = number | "pending" | undefined;

interface SceneDropOptions {
  /** The cell that would take the scene. */
  slotUnder?: (event: DragEvent) => Element | null;
  /**
   * Stands in for dropOnChapter and is given the event too, which dropOnChapter has no use for.
   */
  dropInChapter?: (nodeId: string, chapter: number, event: DragEvent) => void;
}

/** For the whole grid; `placeOf` tells what the pointer is over. The cell that would take the scene is marked. */
export function sceneDropHandlers(
  placeOf: (event: DragEvent) => DropPlace,
  { slotUnder = cellUnder, dropInChapter = dropOnChapter }: SceneDropOptions = {},
) {
  return {
    onDragOver(event: DragEvent<HTMLElement>) {
      const takes = placeOf(event) !== undefined;
      if (takes) acceptSceneDrag(event);
      else refuseSceneDrag(event);
      markTarget(event.currentTarget, takes ? slotUnder(event) : null);
    },
    onDragLeave(event: DragEvent<HTMLElement>) {
      const { currentTarget, relatedTarget } = event;
      // Leave events bubble up from the cells as well, so passing from one cell to the next must
      // not clear the mark. It goes when the pointer enters something outside the grid, or nothing
      // known.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) markTarget(currentTarget, null);
    },
    onDrop(event: DragEvent<HTMLElement>) {
      markTarget(event.currentTarget, null);
      const nodeId = droppedSceneId(event);
      const place = placeOf(event);
      // Chapter 0 is a place too, so the values are compared with undefined and not tested for
      // truth.
      if (nodeId === undefined || place === undefined) return;
      event.preventDefault();
      if (place === "pending") parkScene(nodeId);
      else dropInChapter(nodeId, place, event);
    },
  };
}

const cellUnder = ({ target }: DragEvent) => (target instanceof Element ? target.closest("[data-chapter]") : null);

function markTarget(grid: Element, cell: Element | null) {
  const marked = grid.querySelector("[data-drop-target]");
  // Dragover keeps firing while the pointer rests, so the attributes are touched only when the
  // cell changes.
  if (marked === cell) return;
  marked?.removeAttribute("data-drop-target");
  cell?.setAttribute("data-drop-target", "");
}

/** Changes the chapter of the scene, never its lines. */
export function dropOnChapter(nodeId: string, chapter: number): void {
  editSceneGraph((graph) => {
    const scene = graph.nodes.find(({ id }) => id === nodeId);
    if (!scene?.presentationOrder) return undefined;
    const episodes = readEpisodes();
    const range = episodes && resolveSceneChapterRange(scene, ...episodeLookups(storedEpisodes(episodes)));
    const present = scene.presentationOrder.chapter;
    const { colStart, colEnd } = range ?? { colStart: present, colEnd: present };
    // A scene that spans chapters 0 to 1 stays as it is when dropped on 1, but moves when dropped
    // on 2. Without a resolved range, its own chapter is both start and end.
    if (colStart <= chapter && chapter <= colEnd) return undefined;
    return placeInChapter(graph, applyChapterDrop(graph, nodeId, chapter), nodeId, episodes);
  });
}
