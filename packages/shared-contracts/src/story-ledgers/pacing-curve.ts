/*
 * Describes a pacing curve and its edits. The point schema is handed to the shared curve-point
 * helpers, which build the action schema and apply the actions by refId.
 */
import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { applyCurvePointActions, curvePointActionSchema, curveUnitSchema } from "./curve-points";

/**
 * Both ends are included and fractions pass: 0, 7.5 and 10 are valid, 10.5 is not.
 */
const tenScale = z.number().min(0).max(10);

export const pacingPointSchema = z.object({
  refId: nonEmptyText,
  /** Tension. */
  intensity: tenScale,
  informationDensity: tenScale.optional(),
  actionLevel: tenScale.optional(),
  /** Room to breathe. */
  recoveryLevel: tenScale.optional(),
  note: z.string().optional(),
});
export type PacingPoint = z.infer<typeof pacingPointSchema>;

export const pacingCurveSchema = z.object({
  unit: curveUnitSchema,
  points: z.array(pacingPointSchema).default([]),
  target_shape: z.string().optional(),
  risks: z.array(z.string()).default([]),
});
export type PacingCurve = z.infer<typeof pacingCurveSchema>;

export const pacingCurveActionSchema = curvePointActionSchema(pacingPointSchema);
export type PacingCurveAction = z.infer<typeof pacingCurveActionSchema>;

/**
 * Returns a new curve object with the unit, target_shape and risks carried over; actions reach the
 * points alone.
 */
export function applyPacingCurveActions(curve: PacingCurve, actions: readonly PacingCurveAction[]): PacingCurve {
  return { ...curve, points: applyCurvePointActions(curve.points, actions) };
}
