/*
 * Draws the connections between scene cards in the timeline grid. A layout effect measures the
 * stacks of cards from the DOM and keeps them as bands in state; resolveEdges combines these with
 * the layout and the grid measures into pixel endpoints, and EdgeLayer paints the result. The
 * cards must therefore be in the DOM before the bands can be right, and the effect runs again when
 * the lanes or measures change.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { useLayoutEffect, useMemo, useState } from "react";
import {
  type LayoutEdge,
  PENDING_COLUMN_SENTINEL,
  type PrimaryCell,
  type WorkbenchLayout,
} from "../../store/scene-graph/workbench-layout";
import { EdgeLayer } from "../edge-layer";
import type { ResolvedEdge } from "../edge-paths";
import { resolveEndpointPixel, type StackBands, stackBandsEqual, stackBucketKey } from "../grid-geometry";
import { lineHueIndex } from "../line-colour";
import { collectStackBands } from "../measure-grid";
import { edgesOf, useSceneGraph } from "../stored-structure";
import type { TrackRange } from "../tracks-in-view";
import type { GridMeasures } from "./grid-measures";
import type { Lane } from "./lanes";

interface TimelineEdgesProps {
  getGrid: () => HTMLElement | null;
  layout: WorkbenchLayout;
  lanes: readonly Lane[];
  measures: GridMeasures;
  /** By edge id. */
  issues: ReadonlyMap<string, readonly SceneGraphIssue[]>;
}

/**
 * Stands for the bands before the first measuring, and for a view marked unreadable, in which the
 * stacks are not measured at all.
 */
const NOT_MEASURED: StackBands = new Map();

/** What leads to what, between the cards as they stand in the grid. */
export function TimelineEdges({ getGrid, layout, lanes, measures, issues }: TimelineEdgesProps) {
  const edges = useSceneGraph()?.edges;
  const [bands, setBands] = useState(NOT_MEASURED);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other cards are drawn, or stand elsewhere, when one of these changes; zooming moves none of them on the canvas
  useLayoutEffect(() => {
    // A layout effect runs after the DOM has changed but before the browser paints, so the new
    // bands are in use before edges could be seen at their old places.
    const collected = measures.inView.isUnreadable ? NOT_MEASURED : collectStackBands(getGrid());
    // Keeping the known map when nothing has moved lets React skip the extra render and spares
    // resolveEdges; a new map with equal contents would defeat the memo below.
    setBands((known) => (stackBandsEqual(known, collected) ? known : collected));
  }, [getGrid, lanes, measures]);
  const resolved = useMemo(
    () => (edges ? resolveEdges(edgesOf(edges, layout), layout, measures, bands) : []),
    [edges, layout, measures, bands],
  );
  return (
    <EdgeLayer
      edges={resolved}
      width={measures.width}
      height={measures.height}
      issues={issues}
      isPicture={measures.inView.isUnreadable === true}
    />
  );
}

/** Those that are to be drawn: between scenes in chapters, and not wholly beside the view. */
function resolveEdges(
  edges: readonly LayoutEdge[],
  { rows, causalSlots }: WorkbenchLayout,
  measures: GridMeasures,
  bands: StackBands,
): ResolvedEdge[] {
  const rowIndex = new Map(rows.map(({ lineId }, row) => [lineId, row]));
  const pointOf = ({ lineId, colValue, subIndex }: PrimaryCell, row: number) => {
    // A bucket with no entry counts as a stack of one card.
    const stackSize = causalSlots.get(stackBucketKey(lineId, colValue))?.length ?? 1;
    const place = { rowIndex: row, colIndex: colValue, stackSize, subIndex, lineId, colValue };
    return resolveEndpointPixel(place, measures, bands);
  };

  const resolved: ResolvedEdge[] = [];
  const { columns, lanes } = measures.inView;
  for (const { edgeId, type, from, to } of edges) {
    // Edges are many, and this leaves out most of them.
    if (!meets(columns, from.colValue, to.colValue)) continue;
    const [fromRow, toRow] = [rowIndex.get(from.lineId), rowIndex.get(to.lineId)];
    // An edge needs a row at both ends, so one whose line has no row in this layout is left out.
    if (fromRow === undefined || toRow === undefined) continue;
    if (from.colValue === PENDING_COLUMN_SENTINEL || to.colValue === PENDING_COLUMN_SENTINEL) continue;
    if (!meets(lanes, fromRow, toRow)) continue;
    const [start, end] = [pointOf(from, fromRow), pointOf(to, toRow)];
    // An end for which no pixel can be found drops the whole edge.
    if (!start || !end) continue;
    const hues = { hueIndex: lineHueIndex(from.lineId), toHueIndex: lineHueIndex(to.lineId) };
    resolved.push({ edgeId, type, from: start, to: end, lineId: from.lineId, ...hues });
  }
  return resolved;
}

/**
 * True if the stretch between the two values touches the half-open range, even when both ends lie
 * outside it. For from 3 and to 6, the ends 1 and 9 meet it, since the edge passes through; 6 and
 * 8 do not, and neither do 0 and 2.
 */
const meets = ({ from, to }: TrackRange, one: number, other: number): boolean =>
  Math.max(one, other) >= from && Math.min(one, other) < to;
