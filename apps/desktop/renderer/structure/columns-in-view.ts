import { useEffect, useSyncExternalStore } from "react";
import { colIndexAtX, TIMELINE_GEOMETRY } from "./grid-geometry";

// In a work of many chapters most cells of the grid are empty, and only those near the view are drawn.

/** `to` is the first column that is not drawn any more. */
export interface ColumnRange {
  from: number;
  to: number;
}

/** Up to here every cell is drawn. */
const MOST_CHAPTERS_DRAWN = 100;
/** The range moves in steps, so that scrolling rarely draws anything. */
const STEP = 16;
/** Zoomed far out, an empty cell cannot be seen. */
const MOST_COLUMNS_DRAWN = 96;

const EVERY_COLUMN: ColumnRange = { from: 0, to: Number.POSITIVE_INFINITY };
let inView = EVERY_COLUMN;
const listeners = new Set<() => void>();

/** The columns whose empty cells are to be drawn, the same in both halves of the page. */
export const useColumnsInView = (): ColumnRange => useSyncExternalStore(subscribe, () => inView);

export function useColumnWatch(
  getElement: () => Element | null,
  colOffsets: readonly number[],
  chapters: number,
  zoom: number,
): void {
  useEffect(() => {
    const page = getElement()?.closest(".structure-page");
    if (!page || chapters <= MOST_CHAPTERS_DRAWN) {
      show(EVERY_COLUMN);
      return;
    }
    const update = () => {
      const left = page.scrollLeft / zoom - TIMELINE_GEOMETRY.timelineScrollPadding;
      const first = colIndexAtX(colOffsets, left);
      const last = Math.min(first + MOST_COLUMNS_DRAWN, colIndexAtX(colOffsets, left + page.clientWidth / zoom));
      show({ from: (Math.floor(first / STEP) - 1) * STEP, to: (Math.ceil((last + 1) / STEP) + 1) * STEP });
    };
    update();
    page.addEventListener("scroll", update, { passive: true });
    return () => page.removeEventListener("scroll", update);
  }, [getElement, colOffsets, chapters, zoom]);
}

function show(range: ColumnRange) {
  if (range.from === inView.from && range.to === inView.to) return;
  inView = range;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
