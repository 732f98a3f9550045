import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { type VadTriple, vadTripleSchema } from "../../story-ledgers/emotion-curve";
import { recordOf } from "../../text/record";

// Time constants count points of the curve: after that many, about a third of an outburst is left.
export const TAU_MAX = 10;
export const TAU_MIN = 0.1;
/** For characters whose card gives no elasticity. */
export const DEFAULT_TAU = 2;

/** How far one payoff moves a character's resting point. */
export const PAYOFF_STEP = 0.1;

const NEUTRAL: VadTriple = { v: 0, a: 0, d: 0 };

export interface FeelingCharacter {
  id: string;
  /** As the card holds it; its `emotionElasticity` is read. */
  personality?: unknown;
}

/** Where a character's feelings come to rest, and how slowly they get there. */
export interface Setpoint {
  characterId: string;
  setpoint: VadTriple;
  tau: number;
  elasticityMissing: boolean;
}

export function computeSetpoint({ id, personality }: FeelingCharacter, defaultTau = DEFAULT_TAU): Setpoint {
  const elasticity = recordOf(personality)?.emotionElasticity;
  const elasticityMissing = typeof elasticity !== "number" || Number.isNaN(elasticity);
  const tau = elasticityMissing ? defaultTau : decayTime(elasticity);
  return { characterId: id, setpoint: { ...NEUTRAL }, tau, elasticityMissing };
}

/** What is left of a peak after some steps. Without a time constant the feeling is frozen and stays. */
export function decayExpected(peak: VadTriple, setpoint: VadTriple, tau: number, stepsSincePeak: number): VadTriple {
  if (tau <= 0 || stepsSincePeak <= 0) return peak;
  const left = Math.exp(-stepsSincePeak / tau);
  return {
    v: setpoint.v + (peak.v - setpoint.v) * left,
    a: setpoint.a + (peak.a - setpoint.a) * left,
    d: setpoint.d + (peak.d - setpoint.d) * left,
  };
}

export interface PayoffEvent {
  fulfilled: boolean;
}

/** How a character's resting point should move after what the story has paid off or left owing. */
export const adjustedSetpointSchema = z.object({
  characterId: nonEmptyText,
  setpoint: vadTripleSchema,
  adjusted: z.boolean(),
  fulfilledCount: z.number().min(0),
  unfulfilledCount: z.number().min(0),
  catharsisHit: z.boolean(),
  reason: z.string(),
});
export type AdjustedSetpoint = z.infer<typeof adjustedSetpointSchema>;

export function adjustSetpoint(
  characterId: string,
  setpoint: VadTriple,
  payoffEvents: readonly PayoffEvent[],
  catharsisPoints: readonly string[],
): AdjustedSetpoint {
  const fulfilledCount = payoffEvents.filter((event) => event.fulfilled).length;
  const unfulfilledCount = payoffEvents.length - fulfilledCount;
  const catharsisHit = catharsisPoints.length > 0;
  const netPayoffs = fulfilledCount + Number(catharsisHit) - unfulfilledCount;
  const counts = { fulfilledCount, unfulfilledCount, catharsisHit };
  if (netPayoffs === 0) {
    return { characterId, setpoint, adjusted: false, ...counts, reason: "无 payoff/catharsis 净信号，setpoint 不变" };
  }
  const reason =
    netPayoffs > 0
      ? `setpoint 上调（成长基线上移）：兑现 ${fulfilledCount} + catharsis ${Number(catharsisHit)}`
      : `setpoint 压低（创伤）：未兑现 ${unfulfilledCount}`;
  return { characterId, setpoint: shifted(setpoint, PAYOFF_STEP * netPayoffs), adjusted: true, ...counts, reason };
}

/** Not a number gives `min`. */
export function clamp(value: number, min: number, max: number): number {
  return value > min ? Math.min(value, max) : min;
}

/** An elasticity of 0 is trauma: no decay at all, rather than the slowest. */
function decayTime(elasticity: number): number {
  return elasticity === 0 ? 0 : clamp(TAU_MAX * (1 - elasticity), TAU_MIN, TAU_MAX);
}

/** Payoffs please and strengthen a character more than they excite. */
function shifted({ v, a, d }: VadTriple, delta: number): VadTriple {
  return { v: clamp(v + delta, -1, 1), a: clamp(a + 0.5 * delta, -1, 1), d: clamp(d + delta, -1, 1) };
}
