import type { SceneGraph } from "@tessary/shared-contracts";
import { type DragEvent, useState } from "react";
import { applyResizeSpanRange } from "../../store/scene-graph/chapter-drop";
import { episodeLookups, resolveSceneChapterRange, storedEpisodes } from "../../store/scene-graph/scene-chapters";
import { placeInChapter } from "../chapter-edits";
import { startSceneDrag } from "../scene-drag";
import { editSceneGraph, readEditableGraph, readEpisodes } from "../scene-graph-edit";
import { applyWorkbenchSlotDrop } from "./slot-drop";

/** What the gestures on chips write. None of them changes the lines of a scene. */
export type WeavingEdit = ReturnType<typeof createWeavingEdit>;

export function useWeavingEdit(): WeavingEdit {
  const [edit] = useState(createWeavingEdit);
  return edit;
}

function createWeavingEdit() {
  /** The first chapter of the scene when its drag began here. A wide scene moves as far as the pointer has. */
  let origin: { nodeId: string; column: number } | undefined;
  return {
    startDrag(event: DragEvent, nodeId: string) {
      startSceneDrag(event, nodeId);
      const scene = readEditableGraph()?.nodes.find(({ id }) => id === nodeId);
      const range = scene && resolveSceneChapterRange(scene, ...episodeLookups(storedEpisodes(readEpisodes())));
      origin = range && { nodeId, column: range.colStart };
    },
    endDrag() {
      origin = undefined;
    },
    /** `siblingId` is the scene on which it was dropped. */
    dropInChapter(nodeId: string, targetChapter: number, siblingId: string | undefined) {
      const originColumn = origin?.nodeId === nodeId ? origin.column : undefined;
      changePlace(nodeId, (graph, episodes) =>
        applyWorkbenchSlotDrop(graph, { nodeId, targetChapter, siblingId, originColumn }, episodes),
      );
    },
    resizeSpan(nodeId: string, start: number, end: number) {
      changePlace(nodeId, (graph, episodes) => applyResizeSpanRange(graph, nodeId, start, end, episodes));
    },
  };
}

function changePlace(nodeId: string, change: (graph: SceneGraph, episodes: readonly unknown[]) => SceneGraph) {
  const episodes = readEpisodes();
  if (episodes) editSceneGraph((graph) => placeInChapter(graph, change(graph, episodes), nodeId, episodes));
}
