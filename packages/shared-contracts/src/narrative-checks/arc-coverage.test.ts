/*
 * Runs the growth curve reader and the coverage check on data as it may lie in storage, damaged
 * entries included. The first two tests fix what the reader makes of each stored shape, and the
 * last one feeds its result into findArcCoverageGaps, where the ids of the curves decide which
 * planned changes count as uncovered.
 */
import { expect, test } from "vitest";
import { readGrowthCurvesDetailed } from "../story-ledgers/stored-growth-curves";
import { findArcCoverageGaps } from "./arc-coverage";

const start = { start_state: "懦弱" };

// In the map the key c1 stands in for the absent id, while c2 keeps its "own" id and the bare text
// is skipped. A lone curve without an id is taken for such a map, so its two texts count as two
// skipped entries.
test.each([
  ["nothing", null, [], 0],
  ["a text", "懦弱", [], 1],
  ["a list", [{ character_id: "c1", ...start }, start, 3], ["c1"], 2],
  ["a single curve", { character_id: "c1", ...start }, ["c1"], 0],
  ["curves by character", { c1: start, c2: { character_id: "own", ...start }, c3: "勇敢" }, ["c1", "own"], 1],
  ["a single curve of nobody", { ...start, desire: "被认可" }, [], 2],
])("growth curves stored as %s are read", (_, raw, characters, skipped) => {
  const { curves, skippedCount } = readGrowthCurvesDetailed(raw);
  expect(curves.map((curve) => curve.character_id)).toEqual(characters);
  expect(skippedCount).toBe(skipped);
});

test("a sound curve is completed, and a damaged one is kept as it was found", () => {
  const damaged = { character_id: "c2", ...start, turning_points: "很多" };
  expect(readGrowthCurvesDetailed([{ character_id: "c1", ...start, unknown: 1 }, damaged]).curves).toEqual([
    { character_id: "c1", ...start, turning_points: [], regressions: [], linked_episode_ids: [] },
    damaged,
  ]);
});

test("characters whom episodes change without a growth curve are named", () => {
  const curves = [
    { character_id: "c1", ...start },
    { character_id: "c1", ...start },
  ];
  // Each episode names c9 twice, yet its id must appear once. Seven episodes exceed the cap of
  // five, so the message names five and gives the total.
  const episodes = Array.from({ length: 7 }, (_, at) => ({
    id: `e${at + 1}`,
    character_progressions: [{ characterId: "c9" }, { characterId: "c1" }, { characterId: "c9" }, null],
  }));
  // None of these may raise a gap, so c8 must stay out of the report.
  const damaged = [null, { id: "", character_progressions: [] }, { id: "e0", character_progressions: "c8" }];
  expect(findArcCoverageGaps(curves, [...damaged, ...episodes])).toEqual({
    totalCurves: 1,
    characterIds: ["c1"],
    progressionsWithoutCurve: [
      {
        characterId: "c9",
        episodeIds: ["e1", "e2", "e3", "e4", "e5", "e6", "e7"],
        message:
          "集纲「e1、e2、e3、e4、e5 等 7 集」为角色「c9」设计了成长走向（character_progressions），但该角色还没有成长曲线（growth_curve）。",
      },
    ],
  });
  expect(findArcCoverageGaps(undefined, "none").totalCurves).toBe(0);
});
