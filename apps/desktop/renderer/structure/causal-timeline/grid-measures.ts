import { useLayoutEffect, useMemo, useState } from "react";
import {
  PENDING_COLUMN_SENTINEL,
  type PrimaryCell,
  type WorkbenchLayout,
} from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
import type { ColumnRange } from "../columns-in-view";
import type { ResolvedEdge } from "../edge-paths";
import {
  cumulativeOffsets,
  type GridOffsets,
  nominalChapterWidths,
  resolveEndpointPixel,
  type StackBands,
  stackBandsEqual,
  stackBucketKey,
  TIMELINE_GEOMETRY,
} from "../grid-geometry";
import { lineHueIndex } from "../line-colour";
import { collectStackBands, useGridColumnWidths, useGridGeometry } from "../measure-grid";
import type { Lane } from "./lanes";

export interface GridMeasures extends GridOffsets {
  bands: StackBands;
  width: number;
  height: number;
}

const NOT_MEASURED: StackBands = new Map();

/** Where everything stands in the drawn grid, for what is drawn over it. */
export function useGridMeasures(getGrid: () => Element | null, lanes: readonly Lane[], chapters: number): GridMeasures {
  const zoom = useAppStore((state) => state.canvasZoom);
  const rows = useGridGeometry(getGrid, lanes.length);
  const columns = useGridColumnWidths(getGrid, chapters + 1);
  const offsets = useMemo(
    () => ({
      rowOffsets: cumulativeOffsets(rows.sizes.map((height) => height || TIMELINE_GEOMETRY.rowHeight)),
      // Measured and nominal widths do not fit together.
      colOffsets: columns.sizes.every((width) => width > 0)
        ? columns.offsets
        : cumulativeOffsets(nominalChapterWidths(chapters)),
    }),
    [rows, columns, chapters],
  );

  const [bands, setBands] = useState(NOT_MEASURED);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards move when lanes or sizes change
  useLayoutEffect(() => {
    const collected = collectStackBands(getGrid(), zoom);
    setBands((known) => (stackBandsEqual(known, collected) ? known : collected));
  }, [getGrid, lanes, offsets, zoom]);

  return useMemo(
    () => ({
      ...offsets,
      bands,
      width: TIMELINE_GEOMETRY.laneLabelWidth + (offsets.colOffsets.at(-1) ?? 0),
      height: TIMELINE_GEOMETRY.headerHeight + (offsets.rowOffsets.at(-1) ?? 0),
    }),
    [offsets, bands],
  );
}

/** The edges that are to be drawn: between scenes in chapters, and not wholly beside the view. */
export function resolveEdges(
  layout: WorkbenchLayout,
  lanes: readonly Lane[],
  measures: GridMeasures,
  { from: firstColumn, to: endColumn }: ColumnRange,
): ResolvedEdge[] {
  const rowIndex = new Map(lanes.map(({ lineId }, row) => [lineId, row]));
  const pointOf = ({ lineId, colValue, subIndex }: PrimaryCell) => {
    const row = rowIndex.get(lineId);
    if (row === undefined) return undefined;
    const stackSize = layout.causalSlots.get(stackBucketKey(lineId, colValue))?.length ?? 1;
    const place = { rowIndex: row, colIndex: colValue, stackSize, subIndex, lineId, colValue };
    return resolveEndpointPixel(place, measures, measures.bands);
  };

  const resolved: ResolvedEdge[] = [];
  for (const { edgeId, type, from, to } of layout.edges) {
    if (from.colValue === PENDING_COLUMN_SENTINEL || to.colValue === PENDING_COLUMN_SENTINEL) continue;
    if (Math.max(from.colValue, to.colValue) < firstColumn || Math.min(from.colValue, to.colValue) >= endColumn)
      continue;
    const [start, end] = [pointOf(from), pointOf(to)];
    if (!start || !end) continue;
    const hues = { hueIndex: lineHueIndex(from.lineId), toHueIndex: lineHueIndex(to.lineId) };
    resolved.push({ edgeId, type, from: start, to: end, lineId: from.lineId, ...hues });
  }
  return resolved;
}
