import { useLayoutEffect, useRef } from "react";

/** What lies over the page and closes on a key or a press beside it, the uppermost last. */
const openLayers: object[] = [];
const answeredEvents = new WeakSet<Event>();

/**
 * Escape, Tab and a press beside it belong to the uppermost layer alone. The returned function tells whether an event
 * belongs to this one; whoever gets true has answered it, and no other layer does.
 */
export function useLayer(isOpen: boolean): (event: Event) => boolean {
  const layer = useRef({}).current;
  useLayoutEffect(() => {
    if (!isOpen) return;
    openLayers.push(layer);
    return () => {
      openLayers.splice(openLayers.indexOf(layer), 1);
    };
  }, [isOpen, layer]);

  return (event) => {
    if (answeredEvents.has(event) || openLayers.at(-1) !== layer) return false;
    answeredEvents.add(event);
    return true;
  };
}
