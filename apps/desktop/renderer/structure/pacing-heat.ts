import { type PacingCurve, pacingCurveSchema } from "@tessary/shared-contracts";
import { oncePerValue } from "../store/creative-fields/once-per-value";

const HEAT_OPACITY_MIN = 0.4;
const HEAT_OPACITY_MAX = 1;
const INTENSITY_MAX = 10;

/** Undefined for a stored value of another shape. */
export const resolvePacingCurve = (value: unknown): PacingCurve | undefined =>
  typeof value === "object" && value ? parsedCurve(value) : undefined;

const parsedCurve = oncePerValue((value) => pacingCurveSchema.safeParse(value).data);

/** How strong the strip on the upper edge of a scene's cards is. */
export const pacingHeatOpacity = (intensity: number): number =>
  HEAT_OPACITY_MIN +
  (Math.min(INTENSITY_MAX, Math.max(0, intensity)) / INTENSITY_MAX) * (HEAT_OPACITY_MAX - HEAT_OPACITY_MIN);
