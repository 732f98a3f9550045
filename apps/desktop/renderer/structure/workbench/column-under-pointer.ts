import { useMemo } from "react";
import type { WorkbenchLayout } from "../../store/scene-graph/workbench-layout";
import { colIndexAtX, TIMELINE_GEOMETRY } from "../grid-geometry";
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

export function useChapterColumns(getGrid: () => HTMLElement | null, layout: WorkbenchLayout): ChapterColumns {
  const { cols } = layout;
  const offsets = useColumnOffsets(getGrid, layout);
  return useMemo(() => {
    const built = new Set<unknown>(cols.map(({ index }) => index));
    return {
      offsets,
      firstBuilt: cols[0]?.index ?? 0,
      lastBuilt: cols.at(-1)?.index ?? -1,
      isBuilt: (column): column is number => built.has(column),
      at: (clientX) => columnUnderPointer(getGrid(), offsets, clientX),
    };
  }, [getGrid, cols, offsets]);
}

/** A wide scene covers several cells, so the place of the pointer decides, and not what lies under it. */
function columnUnderPointer(
  grid: HTMLElement | null,
  offsets: readonly number[],
  clientX: number,
): number | "pending" | undefined {
  // The last column is pinned over the chapters that have no room beside it.
  const waiting = grid?.querySelector('[data-col-index="pending"]')?.getBoundingClientRect();
  if (!grid || !waiting) return undefined;
  if (waiting.left <= clientX && clientX < waiting.right) return "pending";
  const { left, width } = grid.getBoundingClientRect();
  const x = ((clientX - left) * grid.offsetWidth) / width - TIMELINE_GEOMETRY.laneLabelWidth;
  return x < 0 || x >= (offsets.at(-2) ?? 0) ? undefined : colIndexAtX(offsets, x);
}

/** Where a chip stands that covers these chapters; `left` counts from the chapter in which it is drawn. */
export function spanBox({ offsets }: ChapterColumns, drawnIn: number, span: { start: number; end: number }) {
  const [origin, left, right] = [offsets[drawnIn], offsets[span.start], offsets[span.end + 1]];
  if (origin === undefined || left === undefined || right === undefined) return undefined;
  return { left: left - origin, width: right - left };
}
