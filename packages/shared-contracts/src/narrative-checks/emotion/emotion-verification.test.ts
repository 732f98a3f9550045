/*
 * Tests the parts of the emotion check one by one and then the whole run. Resting points and decay
 * speeds feed the character arcs, scene feelings give the reader's course, and a distance compares
 * the plan with what was written. Most cases vary arousal alone, so that the expected numbers can
 * be worked out by hand.
 */
import { expect, test } from "vitest";
import type { VadTriple } from "../../story-ledgers/emotion-curve";
import { verifyCharacterArc } from "./character-arc";
import { emotionVerifyResultSchema, runEmotionVerify } from "./emotion-verification";
import { dtwDistance, vadDistance } from "./feeling-distance";
import { verifyReaderTopology } from "./reader-topology";
import { adjustSetpoint, computeSetpoint } from "./setpoint";

const aroused = (a: number): VadTriple => ({ v: 0, a, d: 0 });
const neutral = aroused(0);
/**
 * The cast lets malformed values through the type check, which the test of the whole run needs.
 */
const feeling = (axis: "emotional" | "physical", storyTime: number, value: object) => ({
  axis,
  subjectId: "c1",
  storyTime,
  value: value as Record<string, never>,
});

// In between, more elasticity means a smaller tau: 0.5 gives 5 and 0.8 gives 2. The ends are
// special, as 0 gives 0 and 1 still keeps 0.1. An unknown temper is treated like 0.8.
test.each([
  ["frozen", 0, 0],
  ["even", 0.5, 5],
  ["lively", 0.8, 2],
  ["as lively as can be", 1, 0.1],
  ["unknown", undefined, 2],
])("feelings of a character whose temper is %s decay at their own speed", (_, emotionElasticity, tau) => {
  expect(computeSetpoint({ id: "c1", personality: { emotionElasticity } }).tau).toBeCloseTo(tau);
});

// With a resting point of 0, excitement starts above 0.15. After the peak of 0.8 both values of
// 0.7 lie too high, which makes two of three steps. A climb sets a new peak at each step and so
// never counts as a plateau. The fall to 0.1 clears the peak, so that 0.4 starts another.
test.each([
  ["stays excited", [0.1, 0.8, 0.7, 0.7], 2, { plateauDetected: true, peakCount: 1, plateauSeverity: 2 / 3 }],
  ["cannot calm down and is not held to it", [0.1, 0.8, 0.7, 0.7], 0, { plateauDetected: false, peakCount: 1 }],
  ["climbs from high to higher", [0.5, 0.6, 0.7], 2, { plateauDetected: false, peakCount: 3 }],
  ["calms down and is excited anew", [0.8, 0.1, 0.4], 2, { plateauDetected: false, peakCount: 2 }],
  ["is seen once", [0.9], 2, { plateauDetected: false, plateauSeverity: 0, degraded: false }],
  ["is never seen", [], 2, { pointCount: 0, degraded: true }],
])("a character who %s", (_, arousals, tau, metric) => {
  expect(verifyCharacterArc(arousals.map(aroused), neutral, tau, "c1")).toMatchObject(metric);
});

// The first scene has nothing before it and is flat. The peak still belongs to the climb, so two
// rises and a peak make a run of three.
test("scenes are read as rises, falls, flat steps and peaks", () => {
  expect(verifyReaderTopology([0, 0.2, 0.4, 0.6, 0.3].map(aroused))).toEqual({
    directions: ["flat", "rise", "rise", "peak", "fall"],
    maxConsecutiveRise: 3,
    maxConsecutiveFlat: 1,
    degraded: false,
  });
  // The 0.9 follows a gap and therefore cannot be called a rise.
  expect(verifyReaderTopology([aroused(0), undefined, aroused(0.9), { a: Number.NaN }])).toMatchObject({
    directions: ["flat", "flat", "flat", "flat"],
    degraded: true,
  });
});

// A plain recursion over all paths serves as the yardstick. It repeats much work, so the courses
// are kept short.
test("the distance between two courses is that of the cheapest way through the whole table", () => {
  const courseOf = (length: number, seed: number) =>
    Array.from({ length }, (_, at) => ({ v: Math.sin(at * seed), a: Math.cos(at + seed), d: Math.sin(at) / 2 }));
  const cheapest = (target: VadTriple[], actual: VadTriple[]): number => {
    const cost = (i: number, j: number): number => {
      // Only the corner before both starts is free, which forces every path to begin with the
      // first pair.
      if (i < 0 || j < 0) return i === j ? 0 : Number.POSITIVE_INFINITY;
      const pair = vadDistance(target[i] ?? neutral, actual[j] ?? neutral);
      return pair + Math.min(cost(i - 1, j), cost(i, j - 1), cost(i - 1, j - 1));
    };
    return cost(target.length - 1, actual.length - 1) / Math.max(target.length, actual.length);
  };
  for (const [long, short] of [
    [7, 4],
    [3, 6],
    [5, 5],
    [1, 4],
  ] as const) {
    const [target, actual] = [courseOf(long, 2), courseOf(short, 5)];
    expect(dtwDistance(target, actual)).toBeCloseTo(cheapest(target, actual));
  }
  // The second pair lies 0.5 apart, the root of 0.09 + 0.16, and is divided by the longer length
  // of 2.
  expect(dtwDistance([neutral], [neutral, { v: 0.3, a: 0.4, d: 0 }])).toBeCloseTo(0.25);
  expect(dtwDistance([], [neutral])).toBe(0);
});

test("payoffs lift a character's resting point and broken promises press it down, never beyond the scale", () => {
  const [kept, broken] = [{ fulfilled: true }, { fulfilled: false }];
  expect(adjustSetpoint("c1", neutral, [kept, broken, kept], ["决战"])).toMatchObject({
    setpoint: { v: 0.2, a: 0.1, d: 0.2 },
    reason: "setpoint 上调（成长基线上移）：兑现 2 + catharsis 1",
  });
  // Thirty broken promises would go far past the end of the scale, so each axis stops at -1.
  expect(adjustSetpoint("c1", neutral, Array(30).fill(broken), [])).toMatchObject({
    setpoint: { v: -1, a: -1, d: -1 },
    reason: "setpoint 压低（创伤）：未兑现 30",
  });
  // One broken promise and one catharsis cancel out, and an unchanged point is not reported as
  // adjusted.
  expect(adjustSetpoint("c1", neutral, [broken], ["决战"])).toMatchObject({ setpoint: neutral, adjusted: false });
});

test("a chapter is compared with the plan, the last point of a scene counting at the place of its first", () => {
  const point = (refId: string, a: number) => ({
    refId,
    sceneVad: aroused(a),
    characters: [
      { characterId: "c1", vad: aroused(a) },
      { characterId: "c2", vad: { v: 0 } },
    ],
  });
  // Scene s1 takes its last arousal, 0, but stays ahead of s2 with 0.3. The feelings are ordered
  // by story time, so the one at 2 comes before the one at 9. The physical one is left out, and
  // the text 紧张 gives way to the objective value.
  const result = runEmotionVerify({
    emotionCurve: { points: [point("s1", 0.9), point("s2", 0.3), point("s1", 0)], catharsis_points: [] },
    emotionalPatches: [
      feeling("emotional", 9, { reader_perceived: { vad: { v: 1, a: 1, d: 1 } } }),
      feeling("physical", 1, { vad: aroused(-1) }),
      feeling("emotional", 2, { vad: "紧张", objective: { vad: aroused(0) } }),
    ],
    characterCards: [{ id: "c1", personality: null }],
  });
  // The feeling of c2 lacks two axes, so that character gets no arc.
  expect(result.characterArcs.map(({ characterId, pointCount }) => [characterId, pointCount])).toEqual([["c1", 2]]);
  expect(result.readerTopology.directions).toEqual(["flat", "peak"]);
  // The first pair matches exactly. The second differs by 1, 0.7 and 1, and the sum is divided by
  // two scenes.
  expect(result.chapterDtwDistance).toBeCloseTo(Math.sqrt(1 + 0.49 + 1) / 2);
  expect(result.flags).toEqual(["dtw_distance_high"]);
  expect(result).not.toHaveProperty("degradationNote");
  expect(emotionVerifyResultSchema.parse(result)).toEqual(result);
});

test("missing sources are named and raise no false alarm", () => {
  expect(runEmotionVerify({})).toEqual({
    flags: [],
    characterArcs: [],
    readerTopology: { directions: [], maxConsecutiveRise: 0, maxConsecutiveFlat: 0, degraded: true },
    adjustedSetpoints: [],
    degraded: true,
    degradationNote: "emotion_curve 缺失或 points 为空",
  });
  // Four scenes without feelings look flat only for want of data, so they must not raise a flag.
  const unfelt = ["s1", "s2", "s3", "s4"].map((refId) => ({ refId }));
  expect(runEmotionVerify({ emotionCurve: { points: unfelt } })).toMatchObject({
    flags: [],
    degraded: true,
    degradationNote:
      "无 per-character VAD（emotion_curve 无 characters[].vad）；部分 sceneVad 缺失（topology 退 flat）",
  });
});
