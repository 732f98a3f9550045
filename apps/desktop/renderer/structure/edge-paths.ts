import type { SceneEdgeType } from "@tessary/shared-contracts";
import type { Point } from "./grid-geometry";
import { LINE_PALETTE_SIZE } from "./line-colour";

/** An edge between two placed scenes, in coordinates of the causal grid. */
export interface ResolvedEdge {
  edgeId: string;
  type: SceneEdgeType;
  from: Point;
  to: Point;
  /** The line on which it begins. */
  lineId: string;
  hueIndex: number;
  toHueIndex: number;
}

const LEAST_BEND = 24;
const SELF_LOOP_RADIUS = 8;
const ARROW_LENGTH = 8;
const ARROW_HALF_WIDTH = 3.5;

export const isSelfLoop = (from: Point, to: Point): boolean =>
  Math.abs(to.x - from.x) < 1 && Math.abs(to.y - from.y) < 1;

/** Leaves to the right and arrives from the left, also when it leads back. */
export function buildEdgePath(from: Point, to: Point): string {
  if (isSelfLoop(from, to)) {
    const radius = SELF_LOOP_RADIUS;
    return `M ${from.x - radius} ${from.y} A ${radius} ${radius} 0 1 1 ${from.x + radius} ${from.y}`;
  }
  const bend = Math.max(Math.abs(to.x - from.x) / 2, LEAST_BEND);
  return `M ${from.x} ${from.y} C ${from.x + bend} ${from.y} ${to.x - bend} ${to.y} ${to.x} ${to.y}`;
}

export function buildEdgeArrowhead({ x, y }: Point): string {
  const back = x - ARROW_LENGTH;
  return `M ${back} ${y - ARROW_HALF_WIDTH} L ${x} ${y} L ${back} ${y + ARROW_HALF_WIDTH} Z`;
}

export const edgeMidpoint = (from: Point, to: Point): Point => ({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 });

/** The colour at its end; where it is not known, that of its start. */
export const resolveToHue = ({ hueIndex, toHueIndex }: Pick<ResolvedEdge, "hueIndex" | "toHueIndex">): number =>
  Number.isInteger(toHueIndex) && toHueIndex >= 0 && toHueIndex < LINE_PALETTE_SIZE ? toHueIndex : hueIndex;

/** An id for the edge's gradient. Stored ids may hold anything and repeat. */
export const assocGradientId = (edgeId: string, place: number): string =>
  `assoc-grad-edge-${edgeId.replace(/[^A-Za-z0-9-]/g, escapeUnit)}-${place}`;

const escapeUnit = (unit: string) => `_${unit.charCodeAt(0).toString(16).padStart(4, "0")}`;
