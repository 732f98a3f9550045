/*
 * Holds a height for the input box, changed by dragging a handle or by its arrow keys, and written
 * to storage at each change. The caller must put `box` on the textarea, because both ways start
 * from its measured height, and spread `handle` on the handle.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { storage } from "../../store/storage";

const STORAGE_KEY = "agentInputHeight";
const LEAST_PX = 40;

/** The height that the author gave the input box by its handle; typing makes it higher still. 0: none. */
export function useBoxHeight(isBusy: boolean) {
  const box = useRef<HTMLTextAreaElement>(null);
  const drag = useRef<{ startY: number; startHeight: number }>(null);
  const [height, setHeight] = useState(readHeight);

  const resize = (wanted: number) => {
    const most = Math.round(window.innerHeight * 0.4);
    // In a window 800 px high the most is 320, so 500 becomes 320 and 10 becomes 40. The lower
    // bound is applied last and wins in a very low window.
    const kept = Math.max(LEAST_PX, Math.min(most, Math.round(wanted)));
    setHeight(kept);
    storage.set(STORAGE_KEY, kept);
  };
  // Measured, because typing can make the box taller than `height`, and 0 says nothing about its
  // size.
  const renderedHeight = () => Math.round(box.current?.getBoundingClientRect().height ?? 0);

  const handle = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (isBusy || event.button !== 0) return;
      event.preventDefault();
      drag.current = { startY: event.clientY, startHeight: renderedHeight() };
      // Moves keep arriving after the pointer has left the narrow handle.
      event.currentTarget.setPointerCapture(event.pointerId);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      // Upwards is taller: from height 100 at y 500, a pointer at y 470 gives 130.
      if (drag.current) resize(drag.current.startHeight + drag.current.startY - event.clientY);
    },
    // Comes after every release, and also when the window takes the pointer away.
    onLostPointerCapture() {
      drag.current = null;
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      if (isBusy || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
      event.preventDefault();
      const pixels = event.shiftKey ? 16 : 4;
      resize(renderedHeight() + (event.key === "ArrowUp" ? pixels : -pixels));
    },
  };
  return { box, height, handle };
}

function readHeight(): number {
  const stored = storage.get(STORAGE_KEY);
  // Anything but a positive number, NaN included, counts as no height.
  return typeof stored === "number" && stored > 0 ? stored : 0;
}
