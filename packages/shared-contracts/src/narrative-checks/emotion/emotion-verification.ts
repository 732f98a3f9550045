/*
 * Sets the planned emotion curve against the patches that record what characters felt, and reduces
 * both to metrics, flags and a note. The curve's points are first cut to one per scene. They then
 * feed two courses: one per character, which gives the arcs, the resting points and one side of
 * the distance, and one per scene, which gives the reader's topology. The patches supply the other
 * side of the distance. Payoff events and catharsis points reach the adjusted setpoints alone and
 * raise no flag.
 */
import { z } from "zod";
import { givenFields } from "../../record-rules/given-fields";
import { mean } from "../../text/statistics";
import { characterArcMetricSchema, verifyCharacterArc } from "./character-arc";
import { dtwDistance } from "./feeling-distance";
import {
  buildCharacterVadSeriesFromCurve,
  buildCharacterVadSeriesFromPatches,
  buildSceneVadSeries,
  dedupePointsByRefId,
  type FeelingSeries,
  type PlannedFeelings,
} from "./feeling-series";
import { type ReaderTopologyMetric, readerTopologyMetricSchema, verifyReaderTopology } from "./reader-topology";
import {
  adjustedSetpointSchema,
  adjustSetpoint,
  computeSetpoint,
  type FeelingCharacter,
  type PayoffEvent,
} from "./setpoint";

/** The mean distance above which a chapter feels other than planned. */
export const DEFAULT_DTW_THRESHOLD = 0.5;
/** So many steps in a row leave the reader without relief, or without anything happening. */
export const DEFAULT_CONSECUTIVE_RISE_THRESHOLD = 3;
export const DEFAULT_CONSECUTIVE_FLAT_THRESHOLD = 3;

export const emotionVerifyFlagSchema = z.enum([
  "character_setpoint_violation",
  "reader_topology_violation",
  "dtw_distance_high",
]);
export type EmotionVerifyFlag = z.infer<typeof emotionVerifyFlagSchema>;

export const emotionVerifyResultSchema = z.object({
  flags: z.array(emotionVerifyFlagSchema).default([]),
  characterArcs: z.array(characterArcMetricSchema).default([]),
  readerTopology: readerTopologyMetricSchema,
  adjustedSetpoints: z.array(adjustedSetpointSchema).default([]),
  degraded: z.boolean(),
  /** Between what the characters were to feel and what the chapter made them feel. */
  chapterDtwDistance: z.number().optional(),
  degradationNote: z.string().optional(),
});
export type EmotionVerifyResult = z.infer<typeof emotionVerifyResultSchema>;

export interface EmotionVerifyInput {
  emotionCurve?: PlannedFeelings | null;
  /** Patches of other axes are passed over. Subjects and characters are compared by id. */
  emotionalPatches?: Parameters<typeof buildCharacterVadSeriesFromPatches>[0];
  payoffEvents?: readonly PayoffEvent[];
  characterCards?: readonly FeelingCharacter[];
}

/** Checks the emotional shape of the story. Whatever is missing makes the result thinner and is named in its note. */
export function runEmotionVerify({
  emotionCurve,
  emotionalPatches = [],
  payoffEvents = [],
  characterCards = [],
}: EmotionVerifyInput): EmotionVerifyResult {
  // Must come before both series are built, or a repeated scene would add an extra step to each.
  // Scenes s1, s2, s1 leave two points: the later s1, then s2.
  const points = dedupePointsByRefId(emotionCurve?.points ?? []);
  const cards = new Map(characterCards.map((card) => [card.id, card]));
  const planned = buildCharacterVadSeriesFromCurve({ points });
  // The curve decides who is checked: a card without planned feelings adds nothing, and a
  // character without a card gets the default time constant. An elasticity of 0.5 gives 10 * (1 -
  // 0.5) = 5 points.
  const characters = Array.from(planned, ([id, series]) => ({ series, ...computeSetpoint(cards.get(id) ?? { id }) }));

  const characterArcs = characters.map(({ series, setpoint, tau, characterId }) =>
    verifyCharacterArc(series, setpoint, tau, characterId),
  );
  const readerTopology = verifyReaderTopology(buildSceneVadSeries({ points }));
  const chapterDtwDistance = meanDistance(planned, buildCharacterVadSeriesFromPatches(emotionalPatches));

  const flags: EmotionVerifyFlag[] = [];
  if (characterArcs.some((arc) => arc.plateauDetected)) flags.push("character_setpoint_violation");
  if (wearsTheReaderOut(readerTopology)) flags.push("reader_topology_violation");
  // No comparable character counts as distance 0, so missing patches raise no flag; nor does
  // exactly 0.5.
  if ((chapterDtwDistance ?? 0) > DEFAULT_DTW_THRESHOLD) flags.push("dtw_distance_high");

  const notes: string[] = [];
  // An empty curve also leaves no arcs and a degraded topology, so the other two notes would only
  // repeat the same cause.
  if (points.length === 0) {
    notes.push("emotion_curve 缺失或 points 为空");
  } else {
    if (characterArcs.length === 0) notes.push("无 per-character VAD（emotion_curve 无 characters[].vad）");
    if (readerTopology.degraded) notes.push("部分 sceneVad 缺失（topology 退 flat）");
  }
  return givenFields({
    flags,
    characterArcs,
    readerTopology,
    adjustedSetpoints: characters.map(({ characterId, setpoint }) =>
      adjustSetpoint(characterId, setpoint, payoffEvents, emotionCurve?.catharsis_points ?? []),
    ),
    degraded: notes.length > 0,
    chapterDtwDistance,
    degradationNote: notes.join("；") || undefined,
  });
}

function wearsTheReaderOut({ degraded, maxConsecutiveRise, maxConsecutiveFlat }: ReaderTopologyMetric): boolean {
  // Scenes without arousal count as flat, so three of them would look like a flat run of 3; a
  // degraded topology is therefore not judged. The first point is flat too: arousals 0.1, 0.3,
  // 0.5, 0.7 give flat, rise, rise, peak, a rise of 3.
  return (
    !degraded &&
    (maxConsecutiveRise >= DEFAULT_CONSECUTIVE_RISE_THRESHOLD ||
      maxConsecutiveFlat >= DEFAULT_CONSECUTIVE_FLAT_THRESHOLD)
  );
}

/** Undefined when no character has both courses. */
function meanDistance(planned: FeelingSeries, actual: FeelingSeries): number | undefined {
  const distances = Array.from(planned).flatMap(([characterId, series]) => {
    const felt = actual.get(characterId);
    return felt ? [dtwDistance(series, felt)] : [];
  });
  // Each character weighs the same, however long the series: 0.2 and 0.9 give 0.55, which is over
  // the threshold.
  return distances.length > 0 ? mean(distances) : undefined;
}
