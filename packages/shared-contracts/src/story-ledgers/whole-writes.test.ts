/*
 * Checks that writing an entry or point to the release map, the pacing curve or the emotion curve
 * replaces the former one whole instead of merging the two. Add and update behave alike: either
 * one replaces what has the same id and appends what is new.
 */
import { expect, test } from "vitest";
import { applyEmotionCurveActions, emotionCurveActionSchema, emotionCurveSchema } from "./emotion-curve";
import { applyInfoReleaseActions, infoReleaseActionSchema, infoReleaseMapSchema } from "./information-release";
import { applyPacingCurveActions, pacingCurveActionSchema, pacingCurveSchema } from "./pacing-curve";

test("writing an entry of the release map keeps nothing of the former one", () => {
  const map = infoReleaseMapSchema.parse({
    entries: [
      { id: "r1", sceneRef: "s1", directive: { mode: "sustain_unknown", actions: ["withhold"] } },
      { id: "r2", sceneRef: "s2" },
    ],
    version: 3,
  });
  // The add meets the existing "r1" and the update the unknown "r3". The second removal of "r2"
  // finds nothing left and must pass quietly.
  const actions = [
    { op: "add_entry", entry: { id: "r1", sceneRef: "s1", reveal: ["凶手是左撇子"] } },
    { op: "update_entry", entry: { id: "r3", sceneRef: "s3", episodeId: "" } },
    { op: "remove_entry", entryId: "r2" },
    { op: "remove_entry", entryId: "r2" },
  ].map((action) => infoReleaseActionSchema.parse(action));
  // The directive of "r1" is gone because the new entry does not name it. The version stays 3:
  // applying actions does not count it up.
  expect(applyInfoReleaseActions(map, actions)).toEqual({
    entries: [
      { id: "r1", sceneRef: "s1", reveal: ["凶手是左撇子"] },
      { id: "r3", sceneRef: "s3", episodeId: "" },
    ],
    version: 3,
    updatedBy: "agent",
  });
  // The map passed in still holds both of its entries.
  expect(map.entries).toHaveLength(2);
});

test("writing a point of the pacing curve keeps nothing of the former one", () => {
  const curve = pacingCurveSchema.parse({
    unit: "episode",
    points: [{ refId: "e1", intensity: 3, note: "慢热" }],
    risks: ["中段塌"],
  });
  const actions = [
    { op: "add_point", point: { refId: "e1", intensity: 10 } },
    { op: "update_point", point: { refId: "e2", intensity: 0 } },
    { op: "remove_point", refId: "e9" },
  ].map((action) => pacingCurveActionSchema.parse(action));
  // Unit and risks survive, since only points are replaced whole. "e1" loses its note, and
  // removing the unknown "e9" has no effect.
  expect(applyPacingCurveActions(curve, actions)).toEqual({
    ...curve,
    points: [
      { refId: "e1", intensity: 10 },
      { refId: "e2", intensity: 0 },
    ],
  });
});

test("writing a point of the emotion curve keeps nothing of the former one", () => {
  const curve = emotionCurveSchema.parse({ unit: "scene", points: [{ refId: "s1", sceneMood: "压抑" }] });
  const point = {
    refId: "s1",
    sceneVad: null,
    characters: [{ characterId: "c1", emotion: "愧", vad: { v: -1, a: 0, d: 1 } }],
  };
  const actions = [emotionCurveActionSchema.parse({ op: "update_point", point })];
  // The mood of the former point is gone, and an explicit null is kept as a value.
  expect(applyEmotionCurveActions(curve, actions).points).toEqual([point]);
});
