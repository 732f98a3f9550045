/*
 * Turns a scene's stored emotion point into a tint for its card: a tier, an opacity and a title
 * that lists the mood and the feelings.
 */
import { type EmotionPoint, emotionCurveSchema, emotionPointSchema, type VadTriple } from "@tessary/shared-contracts";
import { pointsOfCurve, readOnce } from "./curve-points";

/** "semantic": the mood is known by its words alone. */
export type EmotionTier = "pos" | "neg" | "mid" | "semantic";

export interface EmotionTint {
  tier: EmotionTier;
  opacity: number;
  title: string;
}

const VALENCE_TIER_THRESHOLD = 0.15;
const SEMANTIC_ONLY_OPACITY = 0.8;
const AROUSAL_OPACITY_FLOOR = 0.4;
const AROUSAL_OPACITY_SPAN = 0.6;

export const emotionPoints = pointsOfCurve(emotionCurveSchema);

export const readEmotionPoint = readOnce(emotionPointSchema);

/** The colour tells how pleasant a scene is, its strength how excited. */
export function deriveEmotionTint(point: EmotionPoint): EmotionTint {
  const feelings = point.characters.map(({ emotion, emotionEnd }) =>
    emotionEnd ? `${emotion}→${emotionEnd}` : emotion,
  );
  const title = [...(point.sceneMood ? [point.sceneMood] : []), ...feelings].join(" · ");
  // The scene's own values take precedence over those of its characters; characters without any
  // are left out of the mean.
  const triples = point.sceneVad ? [point.sceneVad] : point.characters.flatMap(({ vad }) => vad ?? []);
  if (triples.length === 0) return { tier: "semantic", opacity: SEMANTIC_ONLY_OPACITY, title };

  const valence = mean(triples, "v");
  const arousal = Math.min(1, Math.max(-1, mean(triples, "a")));
  // The thresholds themselves still count as "mid": 0.15 is not yet "pos".
  const tier = valence > VALENCE_TIER_THRESHOLD ? "pos" : valence < -VALENCE_TIER_THRESHOLD ? "neg" : "mid";
  // Arousal from -1 to 1 becomes an opacity from 0.4 to 1; at 0 it is 0.4 + 0.3 × 1 = 0.7.
  return { tier, opacity: AROUSAL_OPACITY_FLOOR + (AROUSAL_OPACITY_SPAN / 2) * (arousal + 1), title };
}

/**
 * Needs at least one triple, as it divides by their number; an empty list has returned before.
 */
const mean = (triples: readonly VadTriple[], axis: keyof VadTriple): number =>
  triples.reduce((sum, triple) => sum + triple[axis], 0) / triples.length;
