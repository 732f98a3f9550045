import { startTransition, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { TIMELINE_GEOMETRY } from "./grid-geometry";
import { type GridWindow, NO_TRACK, type TrackRange, tracksBetween } from "./tracks-in-view";

/** What tells where the author is about to do something. */
const REACHING = ["pointermove", "pointerdown", "focusin"];
/** After so long without a scroll, in milliseconds, the page has come to rest. */
const SCROLL_REST = 150;

/**
 * Both halves of the page hear each event. Where it happened, in unscaled pixels from the first column, is asked once:
 * after one half has drawn its cards, the page would lay them out to answer the other.
 */
const heardAt = new WeakMap<Event, number>();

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
    const canvas = grid?.closest(".structure-canvas");
    const page = canvas?.parentElement;
    if (!isUnreadable || !grid || !canvas || !page) return;
    /** In pixels of the window. */
    let place = 0;
    const distance = () => {
      const { left, width } = grid.getBoundingClientRect();
      return ((place - left) * grid.offsetWidth) / width - TIMELINE_GEOMETRY.laneLabelWidth;
    };
    const update = (x = distance()) => {
      setWithinReach((known) => keepUnchanged(known, tracksBetween(colOffsets, x, x)) as TrackRange);
    };
    const follow = (event: Event) => {
      // What is being dragged has to stay.
      if (event instanceof PointerEvent && event.type === "pointermove" && event.buttons > 0) return;
      if (event instanceof MouseEvent) {
        place = event.clientX;
        const x = heardAt.get(event) ?? distance();
        heardAt.set(event, x);
        // At once: the press that comes next has to find its card.
        flushSync(() => update(x));
      } else if (event.target instanceof Element) {
        place = event.target.getBoundingClientRect().left;
        update();
      }
    };
    let rest = 0;
    const followScroll = () => {
      clearTimeout(rest);
      rest = window.setTimeout(() => startTransition(() => update()), SCROLL_REST);
    };
    followScroll();
    for (const type of REACHING) canvas.addEventListener(type, follow, { passive: true });
    page.addEventListener("scroll", followScroll, { passive: true });
    return () => {
      clearTimeout(rest);
      for (const type of REACHING) canvas.removeEventListener(type, follow);
      page.removeEventListener("scroll", followScroll);
    };
  }, [getGrid, colOffsets, isUnreadable]);
  return isUnreadable ? withinReach : columns;
}
