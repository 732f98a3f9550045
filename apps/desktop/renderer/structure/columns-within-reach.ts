import { startTransition, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { TIMELINE_GEOMETRY } from "./grid-geometry";
import { type GridWindow, NO_TRACK, type TrackRange, tracksBetween } from "./tracks-in-view";

/** What tells where the author is about to do something. */
const REACHING = ["pointermove", "pointerdown", "focusin"];

/**
 * The columns whose cards and headers are elements. From afar, where the lanes are pictures, these are the few at the
 * pointer or the focus, so that everything can still be done with them.
 */
export function useColumnsToDraw(
  getGrid: () => HTMLElement | null,
  colOffsets: readonly number[],
  { columns, isUnreadable }: GridWindow,
): TrackRange {
  const [withinReach, setWithinReach] = useState(NO_TRACK);
  useLayoutEffect(() => {
    const grid = getGrid();
    const page = grid?.closest(".structure-page");
    if (!isUnreadable || !grid || !page) return;
    /** In pixels of the window. */
    let place = page.getBoundingClientRect().left;
    const update = () => {
      const { left, width } = grid.getBoundingClientRect();
      const x = ((place - left) * grid.offsetWidth) / width - TIMELINE_GEOMETRY.laneLabelWidth;
      setWithinReach((known) => keepUnchanged(known, tracksBetween(colOffsets, x, x)) as TrackRange);
    };
    const follow = (event: Event) => {
      // What is being dragged has to stay.
      if (event instanceof PointerEvent && event.type === "pointermove" && event.buttons > 0) return;
      if (event instanceof MouseEvent) {
        place = event.clientX;
        // At once: the press that comes next has to find its card.
        flushSync(update);
      } else if (event.target instanceof Element) {
        place = event.target.getBoundingClientRect().left;
        update();
      }
    };
    startTransition(update);
    for (const type of REACHING) page.addEventListener(type, follow, { passive: true });
    page.addEventListener("scrollend", update);
    return () => {
      for (const type of REACHING) page.removeEventListener(type, follow);
      page.removeEventListener("scrollend", update);
    };
  }, [getGrid, colOffsets, isUnreadable]);
  return isUnreadable ? withinReach : columns;
}
