import { type PointerEvent, useEffect, useRef } from "react";
import { clearNodePreview, publishNodePreview, type SpanPreview } from "../node-hover";
import type { ChapterChip } from "./chip-lanes";
import type { ChapterColumns } from "./column-under-pointer";

export type SpanEdge = "left" | "right";

interface Gesture {
  pointerId: number;
  edge: SpanEdge;
  /** None before the pointer has reached a chapter. */
  preview?: SpanPreview;
  /** Stops listening to the window. */
  listening: AbortController;
}

/**
 * Stretches a scene over chapters by one of its edges. All chips of the scene show the preview, which they share through
 * `node-hover`; the graph changes when the edge is let go.
 */
export function useSpanResize(
  { nodeId, lineId, colStart, colEnd }: ChapterChip,
  columns: ChapterColumns,
  resizeSpan: (nodeId: string, start: number, end: number) => void,
) {
  const live = useRef<Gesture>(undefined);

  const end = (isCommitted: boolean) => {
    const gesture = live.current;
    if (!gesture) return;
    live.current = undefined;
    gesture.listening.abort();
    clearNodePreview(nodeId);
    if (!gesture.preview) return;
    swallowNextClick();
    if (isCommitted) resizeSpan(nodeId, gesture.preview.start, gesture.preview.end);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the line names another chip of the same scene
  useEffect(
    () => () => {
      if (!live.current) return;
      live.current.listening.abort();
      live.current = undefined;
      clearNodePreview(nodeId);
    },
    [nodeId, lineId],
  );

  const begin = (edge: SpanEdge, event: PointerEvent<HTMLElement>) => {
    if (event.button > 0 || live.current) return;
    event.preventDefault();
    event.stopPropagation();
    const { pointerId } = event;
    try {
      event.currentTarget.setPointerCapture(pointerId);
    } catch {
      // Then the window ends the gesture.
    }
    const listening = new AbortController();
    live.current = { pointerId, edge, listening };
    listenForLostEnd(pointerId, listening.signal, () => end(false));
  };

  const move = ({ pointerId, clientX }: PointerEvent) => {
    const gesture = live.current;
    const reached = columns.at(clientX);
    if (gesture?.pointerId !== pointerId || typeof reached !== "number") return;
    const column = Math.min(Math.max(reached, columns.firstBuilt), columns.lastBuilt);
    if (!columns.isBuilt(column)) return;
    const preview =
      gesture.edge === "left"
        ? { start: Math.min(column, colEnd), end: colEnd }
        : { start: colStart, end: Math.max(column, colStart) };
    if (gesture.preview?.start === preview.start && gesture.preview.end === preview.end) return;
    gesture.preview = preview;
    publishNodePreview(nodeId, preview);
  };

  const release = (isCommitted: boolean) => (event: PointerEvent) => {
    if (live.current?.pointerId === event.pointerId) end(isCommitted);
  };

  return {
    isResizing: () => live.current !== undefined,
    handleProps: (edge: SpanEdge) => ({
      onPointerDown: (event: PointerEvent<HTMLElement>) => begin(edge, event),
      onPointerMove: move,
      onPointerUp: release(true),
      onPointerCancel: release(false),
    }),
  };
}

/** For Escape, and for what the handle no longer hears. While it holds the pointer, it hears the end before the window does. */
function listenForLostEnd(gesturePointer: number, signal: AbortSignal, end: () => void) {
  const hearEnd = ({ pointerId }: globalThis.PointerEvent) => pointerId === gesturePointer && end();
  window.addEventListener("pointerup", hearEnd, { signal });
  window.addEventListener("pointercancel", hearEnd, { signal });
  window.addEventListener("blur", end, { signal });
  const hearKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    window.addEventListener("pointerup", swallowNextClick, { once: true, capture: true });
    end();
  };
  window.addEventListener("keydown", hearKey, { signal, capture: true });
  const hearPress = ({ target }: Event) => {
    if (!(target instanceof Element && target.closest("[data-span-edge]"))) end();
  };
  // In the capturing phase, which the press that began the gesture has already passed.
  window.addEventListener("pointerdown", hearPress, { signal, capture: true });
}

/** The click that belongs to the release: it would select the scene, or whatever has come under the pointer. */
function swallowNextClick() {
  const listening = new AbortController();
  window.addEventListener("click", (event) => event.stopPropagation(), { signal: listening.signal, capture: true });
  setTimeout(() => listening.abort());
}
