import { useMemo } from "react";
import { type ColumnRect, columnIndexFromRects } from "../../store/scene-graph/chapter-drop";
import type { WorkbenchLayout } from "../../store/scene-graph/workbench-layout";
import { useColumnOffsets } from "../measure-grid";

/** The chapters as they stand in the grid. */
export interface ChapterColumns {
  /** Where each begins, in unscaled pixels from the first one, and where the last one ends. */
  offsets: readonly number[];
  /** The first and the last chapter that has an episode. */
  firstBuilt: number;
  lastBuilt: number;
  isBuilt: (column: unknown) => column is number;
  /** The column at a place of the window. */
  at: (clientX: number) => number | "pending" | undefined;
}

export function useChapterColumns(getGrid: () => Element | null, layout: WorkbenchLayout): ChapterColumns {
  const { cols } = layout;
  const offsets = useColumnOffsets(getGrid, layout);
  return useMemo(() => {
    const built = new Set<unknown>(cols.map(({ index }) => index));
    return {
      offsets,
      firstBuilt: cols[0]?.index ?? 0,
      lastBuilt: cols.at(-1)?.index ?? -1,
      isBuilt: (column): column is number => built.has(column),
      at: (clientX) => columnUnderPointer(getGrid(), clientX),
    };
  }, [getGrid, cols, offsets]);
}

/** A wide scene covers several cells, so the place of the pointer decides, and not what lies under it. */
function columnUnderPointer(grid: Element | null, clientX: number): number | "pending" | undefined {
  const headers = grid?.querySelectorAll<HTMLElement>("[data-grid-col]") ?? [];
  const rects = Array.from(headers, (header): ColumnRect => {
    const { left, width } = header.getBoundingClientRect();
    return { index: Number(header.dataset.gridCol), left, width };
  });
  // The last column is pinned over the chapters that have no room beside it.
  const waiting = rects.pop();
  if (waiting && columnIndexFromRects([waiting], clientX) !== undefined) return "pending";
  return columnIndexFromRects(rects, clientX);
}

/** Where a chip stands that covers these chapters; `left` counts from the chapter in which it is drawn. */
export function spanBox({ offsets }: ChapterColumns, drawnIn: number, span: { start: number; end: number }) {
  const [origin, left, right] = [offsets[drawnIn], offsets[span.start], offsets[span.end + 1]];
  if (origin === undefined || left === undefined || right === undefined) return undefined;
  return { left: left - origin, width: right - left };
}
