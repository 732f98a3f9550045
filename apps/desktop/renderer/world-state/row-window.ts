import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useState } from "react";

/** What can be seen of a scrolling box, in pixels. */
export interface View {
  top: number;
  height: number;
}

export interface DrawnRows {
  startIndex: number;
  /** The last row that is drawn; -1 without rows. */
  endIndex: number;
  /** Pixels that stand in for the rows before and after. */
  padTop: number;
  padBottom: number;
  virtualized: boolean;
}

interface WindowedRows {
  containerRef: RefObject<HTMLElement | null>;
  rowCount: number;
  /** Pixels: one number for every row, or one for each. Keep a list the same object while it is the same. */
  rowEstimates: number | readonly number[];
  overscan?: number;
}

const OVERSCAN_ROWS = 6;
const FALLBACK_ROW_ESTIMATE = 30;
/** A list that is not much higher than its box is drawn whole. */
const WHOLE_UP_TO_VIEWS = 1.5;
/** A list is drawn ahead by as much as lies above, but half way down a hero's history that would be thousands of rows. */
const MOST_DRAWN_PX = 3_000;

/** The view moves in steps: most turns of the wheel draw nothing. */
const STEP_PX = 240;

/** For long lists whose rows differ in height: which of them to draw. `onScroll` belongs on the scrolling box. */
export function useWindowedRows({ containerRef, rowCount, rowEstimates, overscan = OVERSCAN_ROWS }: WindowedRows) {
  // Nothing is measured before the first drawing; no box is higher than the window.
  const [view, setView] = useState<View>(() => ({ top: 0, height: window.innerHeight }));
  const measure = useCallback(() => {
    const box = containerRef.current;
    if (!box) return;
    const top = Math.floor(box.scrollTop / STEP_PX) * STEP_PX;
    const height = box.clientHeight && box.clientHeight + STEP_PX;
    setView((known) => (known.top === top && known.height === height ? known : { top, height }));
  }, [containerRef]);
  useLayoutEffect(measure);
  useEffect(() => {
    window.addEventListener("resize", measure);
    return () => window.removeEventListener("resize", measure);
  }, [measure]);

  const offsets = useMemo(() => rowOffsets(rowCount, rowEstimates), [rowCount, rowEstimates]);
  return { ...rowsToDraw(offsets, view, overscan), onScroll: measure };
}

/** Where each row begins, and at last where the list ends. */
export function rowOffsets(rowCount: number, rowEstimates: number | readonly number[]): number[] {
  const offsets = [0];
  let end = 0;
  for (let row = 0; row < rowCount; row++) {
    const estimate = typeof rowEstimates === "number" ? rowEstimates : (rowEstimates[row] ?? 0);
    end += estimate > 0 ? estimate : FALLBACK_ROW_ESTIMATE;
    offsets.push(end);
  }
  return offsets;
}

export function rowsToDraw(offsets: readonly number[], { top, height }: View, overscan = OVERSCAN_ROWS): DrawnRows {
  const lastRow = offsets.length - 2;
  const offsetOf = (row: number) => offsets[row] ?? 0;
  const total = offsetOf(lastRow + 1);
  if (height <= 0 || total <= height * WHOLE_UP_TO_VIEWS) {
    return { startIndex: 0, endIndex: lastRow, padTop: 0, padBottom: 0, virtualized: false };
  }
  const startIndex = Math.max(0, firstRowBelow(offsets, top) - 1 - overscan);
  // A quick scroll downwards meets rows that are there already.
  const end = Math.max(top + height, offsetOf(startIndex) + Math.min(top + height, MOST_DRAWN_PX));
  let endIndex = startIndex;
  while (endIndex < lastRow && offsetOf(endIndex + 1) < end) endIndex++;
  endIndex = Math.min(lastRow, endIndex + overscan);
  const padBottom = Math.max(0, total - offsetOf(endIndex + 1));
  return { startIndex, endIndex, padTop: offsetOf(startIndex), padBottom, virtualized: true };
}

/** The first row that begins after `top`, or the number of rows. */
function firstRowBelow(offsets: readonly number[], top: number): number {
  let from = 0;
  let to = offsets.length - 1;
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((offsets[middle] ?? 0) > top) to = middle;
    else from = middle + 1;
  }
  return from;
}
