import { useLayoutEffect, useMemo, useState } from "react";
import {
  PENDING_COLUMN_SENTINEL,
  type PrimaryCell,
  type WorkbenchLayout,
} from "../../store/scene-graph/workbench-layout";
import type { ResolvedEdge } from "../edge-paths";
import {
  cumulativeOffsets,
  type GridOffsets,
  resolveEndpointPixel,
  type StackBands,
  stackBandsEqual,
  stackBucketKey,
  TIMELINE_GEOMETRY,
} from "../grid-geometry";
import { lineHueIndex } from "../line-colour";
import { collectStackBands, useColumnOffsets, useGridGeometry, useSettledZoom } from "../measure-grid";
import { type GridWindow, type TrackRange, useGridWindow } from "../tracks-in-view";
import type { Lane } from "./lanes";

export interface GridMeasures extends GridOffsets {
  /** What of it is to be drawn. */
  inView: GridWindow;
  bands: StackBands;
  width: number;
  height: number;
}

const NOT_MEASURED: StackBands = new Map();

/** Where everything stands in the drawn grid, for what is drawn over it. */
export function useGridMeasures(
  getGrid: () => HTMLElement | null,
  lanes: readonly Lane[],
  layout: WorkbenchLayout,
  isWindowed: boolean,
): GridMeasures {
  const zoom = useSettledZoom();
  const rows = useGridGeometry(getGrid, lanes.length);
  const colOffsets = useColumnOffsets(getGrid, layout);
  const offsets = useMemo(
    () => ({
      rowOffsets: cumulativeOffsets(rows.sizes.map((height) => height || TIMELINE_GEOMETRY.rowHeight)),
      colOffsets,
    }),
    [rows, colOffsets],
  );

  const { laneLabelWidth, headerHeight } = TIMELINE_GEOMETRY;
  const inView = useGridWindow(getGrid, offsets, headerHeight, zoom, isWindowed);

  const [bands, setBands] = useState(NOT_MEASURED);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other cards are drawn, or stand elsewhere, when one of these changes; zooming moves none of them on the canvas
  useLayoutEffect(() => {
    const collected = collectStackBands(getGrid(), zoom);
    setBands((known) => (stackBandsEqual(known, collected) ? known : collected));
  }, [getGrid, lanes, offsets, inView]);

  return useMemo(
    () => ({
      ...offsets,
      inView,
      bands,
      width: laneLabelWidth + (offsets.colOffsets.at(-1) ?? 0),
      height: headerHeight + (offsets.rowOffsets.at(-1) ?? 0),
    }),
    [offsets, inView, bands],
  );
}

/** The edges that are to be drawn: between scenes in chapters, and not wholly beside the view. */
export function resolveEdges(layout: WorkbenchLayout, lanes: readonly Lane[], measures: GridMeasures): ResolvedEdge[] {
  const rowIndex = new Map(lanes.map(({ lineId }, row) => [lineId, row]));
  const pointOf = ({ lineId, colValue, subIndex }: PrimaryCell, row: number) => {
    const stackSize = layout.causalSlots.get(stackBucketKey(lineId, colValue))?.length ?? 1;
    const place = { rowIndex: row, colIndex: colValue, stackSize, subIndex, lineId, colValue };
    return resolveEndpointPixel(place, measures, measures.bands);
  };

  const resolved: ResolvedEdge[] = [];
  const { columns, lanes: lanesInView } = measures.inView;
  for (const { edgeId, type, from, to } of layout.edges) {
    // Edges are many, and this leaves out most of them.
    if (!meets(columns, from.colValue, to.colValue)) continue;
    const [fromRow, toRow] = [rowIndex.get(from.lineId), rowIndex.get(to.lineId)];
    if (fromRow === undefined || toRow === undefined) continue;
    if (from.colValue === PENDING_COLUMN_SENTINEL || to.colValue === PENDING_COLUMN_SENTINEL) continue;
    if (!meets(lanesInView, fromRow, toRow)) continue;
    const [start, end] = [pointOf(from, fromRow), pointOf(to, toRow)];
    if (!start || !end) continue;
    const hues = { hueIndex: lineHueIndex(from.lineId), toHueIndex: lineHueIndex(to.lineId) };
    resolved.push({ edgeId, type, from: start, to: end, lineId: from.lineId, ...hues });
  }
  return resolved;
}

const meets = ({ from, to }: TrackRange, one: number, other: number): boolean =>
  Math.max(one, other) >= from && Math.min(one, other) < to;
