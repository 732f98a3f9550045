/*
 * Puts the measured rows and columns of the grid together into offsets, the window to be drawn and
 * the total size. The offsets come first, because the window is worked out from them. Both results
 * are memoised, so whoever receives them sees a new object only after an input has changed.
 */
import { useMemo } from "react";
import type { WorkbenchLayout } from "../../store/scene-graph/workbench-layout";
import { cumulativeOffsets, type GridOffsets, TIMELINE_GEOMETRY } from "../grid-geometry";
import { useColumnOffsets, useGridGeometry } from "../measure-grid";
import { type GridWindow, useGridWindow } from "../tracks-in-view";
import type { Lane } from "./lanes";

export interface GridMeasures extends GridOffsets {
  /** What of it is to be drawn. */
  inView: GridWindow;
  width: number;
  height: number;
}

/** Where everything stands in the drawn grid, for what is drawn over it. */
export function useGridMeasures(
  getGrid: () => HTMLElement | null,
  lanes: readonly Lane[],
  layout: WorkbenchLayout,
  /** Of the lanes of a long work. */
  heights: readonly number[] | undefined,
): GridMeasures {
  const rows = useGridGeometry(getGrid, lanes.length, heights);
  const colOffsets = useColumnOffsets(getGrid, layout);
  // A row whose measured height is 0 counts with the standard row height.
  const offsets = useMemo(
    () => ({
      rowOffsets: cumulativeOffsets(rows.sizes.map((height) => height || TIMELINE_GEOMETRY.rowHeight)),
      colOffsets,
    }),
    [rows, colOffsets],
  );

  const { laneLabelWidth, headerHeight } = TIMELINE_GEOMETRY;
  const inView = useGridWindow(getGrid, offsets, headerHeight, heights !== undefined, true);

  // The last offset serves as the extent of all tracks; without any, only the label column and the
  // header remain.
  return useMemo(
    () => ({
      ...offsets,
      inView,
      width: laneLabelWidth + (offsets.colOffsets.at(-1) ?? 0),
      height: headerHeight + (offsets.rowOffsets.at(-1) ?? 0),
    }),
    [offsets, inView],
  );
}
