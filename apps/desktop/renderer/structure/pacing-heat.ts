/*
 * Finds the pacing point that applies to a scene card and turns its intensity into the opacity of
 * a strip. Points are looked up by id, where an id may name a scene or a chapter;
 * `pacingByChapter` re-keys those of chapters by column once, and `pacingOf` then answers for each
 * card.
 */
import { pacingCurveSchema, pacingPointSchema } from "@tessary/shared-contracts";
import { storedEpisodes } from "../store/scene-graph/scene-chapters";
import type { CausalCard } from "../store/scene-graph/workbench-layout";
import { pointsOfCurve, readOnce, type StoredPoints } from "./curve-points";

/**
 * Intensity is clamped to 0 to 10 and spread over this range: 4 gives 0.4 + 0.4 × 0.6 = 0.64, and
 * 0 still leaves a visible strip.
 */
const HEAT_OPACITY_MIN = 0.4;
const HEAT_OPACITY_MAX = 1;
const INTENSITY_MAX = 10;

export const pacingPoints = pointsOfCurve(pacingCurveSchema);

export const readPacingPoint = readOnce(pacingPointSchema);

export interface Pacing {
  points: StoredPoints;
  /** Those that stand for whole chapters, by column. Agents mostly plan the pacing so. */
  byChapter: ReadonlyMap<number, object>;
}

export function pacingByChapter(points: StoredPoints, episodes: unknown): Pacing["byChapter"] {
  const byChapter = new Map<number, object>();
  if (points.size === 0) return byChapter;
  // The key is the chapter's stored `index`, which has to be the same number as a card's
  // `colValue`.
  for (const { id, index } of storedEpisodes(episodes)) {
    const point = points.get(id);
    if (point) byChapter.set(index, point);
  }
  return byChapter;
}

export const pacingOf = (
  { points, byChapter }: Pacing,
  { nodeId, colValue }: Pick<CausalCard, "nodeId" | "colValue">,
): object | undefined => points.get(nodeId) ?? byChapter.get(colValue);

/** How strong the strip on the upper edge of a scene's cards is. */
export const pacingHeatOpacity = (intensity: number): number =>
  HEAT_OPACITY_MIN +
  (Math.min(INTENSITY_MAX, Math.max(0, intensity)) / INTENSITY_MAX) * (HEAT_OPACITY_MAX - HEAT_OPACITY_MIN);
