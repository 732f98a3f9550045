import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { applyCurvePointActions, curvePointActionSchema, curveUnitSchema } from "./curve-points";

const emotionAxis = z.number().min(-1).max(1);

/** A feeling as coordinates. */
export const vadTripleSchema = z.object({
  /** Valence: from aversion to pleasure. */
  v: emotionAxis,
  /** Arousal: from drowsy to excited. */
  a: emotionAxis,
  /** Dominance: from being controlled to being in control. */
  d: emotionAxis,
});
export type VadTriple = z.infer<typeof vadTripleSchema>;

/** What a character feels in a scene. With an end given, `emotion` and `vad` tell the start. */
export const emotionCharacterSchema = z.object({
  characterId: nonEmptyText,
  emotion: nonEmptyText,
  emotionEnd: nonEmptyText.optional(),
  vad: vadTripleSchema.nullish(),
  vadEnd: vadTripleSchema.nullish(),
  note: z.string().optional(),
});
export type EmotionCharacter = z.infer<typeof emotionCharacterSchema>;

export const emotionPointSchema = z.object({
  refId: nonEmptyText,
  sceneMood: nonEmptyText.optional(),
  /** Where the reader is to be brought. */
  sceneVad: vadTripleSchema.nullish(),
  characters: z.array(emotionCharacterSchema).default([]),
  note: z.string().optional(),
});
export type EmotionPoint = z.infer<typeof emotionPointSchema>;

export const emotionCurveSchema = z.object({
  unit: curveUnitSchema,
  points: z.array(emotionPointSchema).default([]),
  emotional_promises: z.array(z.string()).default([]),
  catharsis_points: z.array(z.string()).default([]),
});
export type EmotionCurve = z.infer<typeof emotionCurveSchema>;

export const emotionCurveActionSchema = curvePointActionSchema(emotionPointSchema);
export type EmotionCurveAction = z.infer<typeof emotionCurveActionSchema>;

export function applyEmotionCurveActions(curve: EmotionCurve, actions: readonly EmotionCurveAction[]): EmotionCurve {
  return { ...curve, points: applyCurvePointActions(curve.points, actions) };
}
