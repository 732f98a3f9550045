import type { DragEvent } from "react";
import { decodeDragPayload, encodeDragPayload, SCENE_DRAG_MIME } from "../store/scene-graph/chapter-drop";

// Both halves of the page give and take the same drag, so a scene can be dropped from either into the other.

export function startSceneDrag(event: DragEvent, nodeId: string): void {
  event.dataTransfer.effectAllowed = "move";
  event.dataTransfer.setData(SCENE_DRAG_MIME, encodeDragPayload({ nodeId }));
}

export const isSceneDragDataTransfer = (event: DragEvent): boolean =>
  event.dataTransfer.types.includes(SCENE_DRAG_MIME);

/** For the `dragover` of a place that takes scenes. Files, text and other drags are not accepted. */
export function acceptSceneDrag(event: DragEvent): void {
  if (!isSceneDragDataTransfer(event)) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = "move";
}

export function refuseSceneDrag(event: DragEvent): void {
  event.dataTransfer.dropEffect = "none";
}

/** The scene that was dropped. */
export const droppedSceneId = (event: DragEvent): string | undefined =>
  decodeDragPayload(event.dataTransfer.getData(SCENE_DRAG_MIME))?.nodeId;
