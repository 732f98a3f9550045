import { pacingCurveSchema, pacingPointSchema } from "@tessary/shared-contracts";
import { pointsOfCurve, readOnce } from "./curve-points";

const HEAT_OPACITY_MIN = 0.4;
const HEAT_OPACITY_MAX = 1;
const INTENSITY_MAX = 10;

export const pacingPoints = pointsOfCurve(pacingCurveSchema);

export const readPacingPoint = readOnce(pacingPointSchema);

/** How strong the strip on the upper edge of a scene's cards is. */
export const pacingHeatOpacity = (intensity: number): number =>
  HEAT_OPACITY_MIN +
  (Math.min(INTENSITY_MAX, Math.max(0, intensity)) / INTENSITY_MAX) * (HEAT_OPACITY_MAX - HEAT_OPACITY_MIN);
