import { useEffect, useState } from "react";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import type { WorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { colIndexAtX, type GridOffsets, TIMELINE_GEOMETRY } from "./grid-geometry";

// A long serial has thousands of scenes, and a page with all their cards would stutter at every step. A short work is drawn
// whole; of a long one, only the cells near the view. Headers and labels are always there, so columns
// and lanes keep their sizes.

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
const MOST_EMPTY_COLUMNS = 96;
export const drawsEmptyCells = ({ from, to }: TrackRange): boolean =>
  to === Number.POSITIVE_INFINITY || to - from <= MOST_EMPTY_COLUMNS;

/** The range moves in steps, so that scrolling rarely draws anything. */
const STEP = 4;

/** Which cells of a grid to draw. */
export interface GridWindow {
  columns: TrackRange;
  lanes: TrackRange;
}

const EVERYTHING: GridWindow = { columns: EVERY_TRACK, lanes: EVERY_TRACK };
/** Until the view is known. */
const FIRST_CELLS: GridWindow = { columns: { from: 0, to: 3 * STEP }, lanes: { from: 0, to: 3 * STEP } };

/** What the page shows of a grid, with some to spare. `headerHeight` lies above its lanes, unscaled. */
export function useGridWindow(
  getGrid: () => Element | null,
  { rowOffsets, colOffsets }: GridOffsets,
  headerHeight: number,
  zoom: number,
  isWindowed: boolean,
): GridWindow {
  const [window, setWindow] = useState(FIRST_CELLS);
  useEffect(() => {
    const grid = getGrid();
    const page = grid?.closest(".structure-page");
    if (!isWindowed || !grid || !page) return;
    const update = () => {
      const [view, drawn] = [page.getBoundingClientRect(), grid.getBoundingClientRect()];
      const left = (view.left - drawn.left) / zoom - TIMELINE_GEOMETRY.laneLabelWidth;
      const top = (view.top - drawn.top) / zoom - headerHeight;
      const next = {
        columns: tracksBetween(colOffsets, left, left + view.width / zoom),
        lanes: tracksBetween(rowOffsets, top, top + view.height / zoom),
      };
      setWindow((known) => keepUnchanged(known, next) as GridWindow);
    };
    update();
    page.addEventListener("scroll", update, { passive: true });
    const observer = new ResizeObserver(update);
    observer.observe(page);
    return () => {
      page.removeEventListener("scroll", update);
      observer.disconnect();
    };
  }, [getGrid, rowOffsets, colOffsets, headerHeight, zoom, isWindowed]);
  return isWindowed ? window : EVERYTHING;
}

const tracksBetween = (offsets: readonly number[], start: number, end: number): TrackRange => ({
  from: Math.max(0, (Math.floor(colIndexAtX(offsets, start) / STEP) - 1) * STEP),
  to: (Math.floor(colIndexAtX(offsets, end) / STEP) + 2) * STEP,
});
