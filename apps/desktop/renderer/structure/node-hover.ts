import { useCallback, useSyncExternalStore } from "react";

// What the many drawings of one scene tell each other. It stays outside the application store, so that moving the pointer
// over thousands of cards asks nobody but those concerned.

/** One drawing of a scene: the scene on one of its lines. */
export interface SceneInstance {
  nodeId: string;
  lineId: string;
}

/** The chapters that a scene would cover if the gesture ended now, both included. */
export interface SpanPreview {
  start: number;
  end: number;
}

let hovered: SceneInstance | undefined;
const previews = new Map<string, SpanPreview>();
const nodeListeners = new Map<string, Set<() => void>>();
const hoverListeners = new Set<() => void>();

export function setNodeHover(key: SceneInstance): void {
  if (isHovered(key)) return;
  const previous = hovered;
  hovered = key;
  if (previous) tell(previous.nodeId);
  tell(key.nodeId);
  for (const listener of hoverListeners) listener();
}

/** Does nothing for an instance that is not the hovered one, such as a card that goes away later. */
export function clearNodeHover(key: SceneInstance): void {
  if (!isHovered(key)) return;
  hovered = undefined;
  tell(key.nodeId);
  for (const listener of hoverListeners) listener();
}

export function publishNodePreview(nodeId: string, range: SpanPreview): void {
  previews.set(nodeId, range);
  tell(nodeId);
}

export function clearNodePreview(nodeId: string): void {
  if (previews.delete(nodeId)) tell(nodeId);
}

/** Whether any drawing of the scene is under the pointer. */
export function useNodeHoverLit(nodeId: string): boolean {
  return useSyncExternalStore(useNodeSubscription(nodeId), () => hovered?.nodeId === nodeId);
}

export const useNodeHoverKey = (): SceneInstance | undefined => useSyncExternalStore(subscribeToHover, () => hovered);

export function useNodePreview(nodeId: string): SpanPreview | undefined {
  return useSyncExternalStore(useNodeSubscription(nodeId), () => previews.get(nodeId));
}

const isHovered = (key: SceneInstance) => hovered?.nodeId === key.nodeId && hovered.lineId === key.lineId;

function tell(nodeId: string) {
  for (const listener of nodeListeners.get(nodeId) ?? []) listener();
}

function subscribeToHover(listener: () => void) {
  hoverListeners.add(listener);
  return () => {
    hoverListeners.delete(listener);
  };
}

function useNodeSubscription(nodeId: string) {
  return useCallback(
    (listener: () => void) => {
      const listeners = nodeListeners.get(nodeId) ?? new Set();
      nodeListeners.set(nodeId, listeners.add(listener));
      return () => {
        listeners.delete(listener);
        if (listeners.size === 0) nodeListeners.delete(nodeId);
      };
    },
    [nodeId],
  );
}
