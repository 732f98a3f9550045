import { z } from "zod";
import { nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import type { VadTriple } from "../../story-ledgers/emotion-curve";
import { decayExpected } from "./setpoint";

/** How far arousal may lie above the resting point, or above what should be left of a peak. */
export const PLATEAU_TOLERANCE = 0.15;
/** The share of steps on a plateau from which on the arc counts as one. */
export const PLATEAU_SEVERITY_THRESHOLD = 0.3;

/** Whether a character calms down again after a peak. */
export const characterArcMetricSchema = z.object({
  characterId: nonEmptyText,
  plateauDetected: z.boolean(),
  peakCount: z.number().min(0),
  pointCount: z.number().min(0),
  /** There was nothing to measure. */
  degraded: z.boolean(),
  plateauSeverity: unitInterval,
});
export type CharacterArcMetric = z.infer<typeof characterArcMetricSchema>;

export function verifyCharacterArc(
  series: readonly VadTriple[],
  setpoint: VadTriple,
  tau: number,
  characterId: string,
): CharacterArcMetric {
  const excitedAbove = setpoint.a + PLATEAU_TOLERANCE;
  let peak: { vad: VadTriple; at: number } | undefined;
  let peakCount = 0;
  let plateauSteps = 0;
  for (const [at, vad] of series.entries()) {
    if (vad.a < excitedAbove) {
      peak = undefined;
    } else if (vad.a > excitedAbove && (!peak || vad.a > peak.vad.a)) {
      peak = { vad, at };
      peakCount++;
    } else if (peak && vad.a > decayExpected(peak.vad, setpoint, tau, at - peak.at).a + PLATEAU_TOLERANCE) {
      plateauSteps++;
    }
  }
  const plateauSeverity = series.length > 1 ? plateauSteps / (series.length - 1) : 0;
  return {
    characterId,
    plateauDetected: plateauSeverity >= PLATEAU_SEVERITY_THRESHOLD,
    peakCount,
    pointCount: series.length,
    degraded: series.length === 0,
    plateauSeverity,
  };
}
