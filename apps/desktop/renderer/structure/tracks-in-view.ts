import { startTransition, useLayoutEffect, useState } from "react";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import type { WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { useAppStore } from "../store/use-app-store";
import { colIndexAtX, type GridOffsets, TIMELINE_GEOMETRY } from "./grid-geometry";

// A long serial has thousands of scenes, and a page with all their cards would stutter at every step. A short work is drawn
// whole; of a long one, only what is near the view. Its columns have widths of their own (`chapter-widths.ts`), and the
// labels of its lanes are always there, so that both keep their sizes.

/** Columns or lanes; `to` is the first one behind them. */
export interface TrackRange {
  from: number;
  to: number;
}

export const EVERY_TRACK: TrackRange = { from: 0, to: Number.POSITIVE_INFINITY };
export const NO_TRACK: TrackRange = { from: 0, to: 0 };

const MOST_CHAPTERS_DRAWN = 100;
const MOST_CELLS_DRAWN = 1000;
const MOST_SCENES_DRAWN = 400;

export const isTooLargeToDraw = ({ chapterTrackCount, rows, primaryCellByNode }: WorkbenchLayout): boolean =>
  chapterTrackCount > MOST_CHAPTERS_DRAWN ||
  chapterTrackCount * rows.length > MOST_CELLS_DRAWN ||
  primaryCellByNode.size > MOST_SCENES_DRAWN;

export const isInRange = ({ from, to }: TrackRange, track: number): boolean => from <= track && track < to;

/** Zoomed far out, an empty cell cannot be seen. */
const MOST_EMPTY_COLUMNS = 24;
export const drawsEmptyCells = ({ from, to }: TrackRange): boolean =>
  to === Number.POSITIVE_INFINITY || to - from <= MOST_EMPTY_COLUMNS;

/** The range moves in steps, so that scrolling rarely draws anything. */
const STEP = 4;
/** Where lanes are pictures. Each step draws them anew, which costs as much as a few hundred cards in them. */
const STEP_OF_PICTURES = 32;
/** Drawn beyond each edge of the view, at least. */
const SPARE = 2;

/** Which cells of a grid to draw. */
export interface GridWindow {
  columns: TrackRange;
  lanes: TrackRange;
  /** Zoomed so far out that nobody can read a card: then each lane is one picture. */
  isUnreadable?: boolean;
}

const EVERYTHING: GridWindow = { columns: EVERY_TRACK, lanes: EVERY_TRACK };
/** Of a grid that is more than a screen away. */
const NOTHING: GridWindow = { columns: NO_TRACK, lanes: NO_TRACK };

/** The titles of cards are three pixels high. */
const UNREADABLE_SCALE = 0.25;
export const isUnreadableAt = (zoom: number): boolean => zoom <= UNREADABLE_SCALE;

/**
 * What the page showed of its first grid when it was opened last. Most likely it shows the same again: then its cards are
 * drawn and laid out once, not after everything around them.
 */
let shownAtFirst: GridWindow = { columns: { from: 0, to: 8 }, lanes: { from: 0, to: 8 } };

/** What the page shows of a grid, with some to spare. `headerHeight` lies above its lanes, unscaled. */
export function useGridWindow(
  getGrid: () => HTMLElement | null,
  { rowOffsets, colOffsets }: GridOffsets,
  headerHeight: number,
  isWindowed: boolean,
  isFirstGrid = false,
): GridWindow {
  const [window, setWindow] = useState(isFirstGrid ? shownAtFirst : NOTHING);
  useLayoutEffect(() => {
    const grid = getGrid();
    const page = grid?.closest(".structure-page");
    if (!isWindowed || !grid || !page) return;
    const update = () => {
      const [view, drawn] = [page.getBoundingClientRect(), grid.getBoundingClientRect()];
      // While the page is being zoomed, it is drawn in another size than the one that was settled last.
      const scale = drawn.width / grid.offsetWidth;
      if (drawn.top > view.bottom + view.height || drawn.bottom < view.top - view.height) {
        setWindow(NOTHING);
        return;
      }
      const left = (view.left - drawn.left) / scale - TIMELINE_GEOMETRY.laneLabelWidth;
      const top = (view.top - drawn.top) / scale - headerHeight;
      const isUnreadable = isUnreadableAt(useAppStore.getState().canvasZoom);
      const next = {
        columns: tracksBetween(colOffsets, left, left + view.width / scale, isUnreadable ? STEP_OF_PICTURES : STEP),
        lanes: tracksBetween(rowOffsets, top, top + view.height / scale),
        isUnreadable,
      };
      if (isFirstGrid && page.scrollLeft === 0 && page.scrollTop === 0) shownAtFirst = next;
      setWindow((known) => keepUnchanged(known, next) as GridWindow);
    };
    const updateInSteps = () => startTransition(update);
    updateInSteps();
    // In the next frame, where the page need not lay itself out to answer.
    let frame = 0;
    const stopHearingZoom = useAppStore.subscribe(({ canvasZoom }, before) => {
      if (canvasZoom === before.canvasZoom) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        frame = 0;
        updateInSteps();
      });
    });
    // Another zoom also scrolls the page.
    const followScroll = () => frame === 0 && update();
    page.addEventListener("scroll", followScroll, { passive: true });
    const observer = new ResizeObserver(updateInSteps);
    observer.observe(page);
    return () => {
      stopHearingZoom();
      cancelAnimationFrame(frame);
      page.removeEventListener("scroll", followScroll);
      observer.disconnect();
    };
  }, [getGrid, rowOffsets, colOffsets, headerHeight, isWindowed, isFirstGrid]);
  return isWindowed ? window : EVERYTHING;
}

export const tracksBetween = (offsets: readonly number[], start: number, end: number, step = STEP): TrackRange => ({
  from: Math.max(0, Math.floor((colIndexAtX(offsets, start) - SPARE) / step) * step),
  to: Math.ceil((colIndexAtX(offsets, end) + 1 + SPARE) / step) * step,
});
