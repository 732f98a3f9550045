/*
 * Checks that runs of intense scenes are found and measured against the threshold, and that a
 * chapter without roles gets a note instead of a measurement.
 */
import { expect, test } from "vitest";
import { computePacingBreathHotspot } from "./pacing-breath";

const chapter = (...roles: (string | undefined)[]) => roles.map((pacingRole, at) => ({ id: `s${at + 1}`, pacingRole }));

test("three intense scenes in a row leave no room to breathe", () => {
  expect(computePacingBreathHotspot(chapter("铺垫", "推进", "高潮", "推进", "喘息"))).toEqual({
    breached: true,
    maxConsecutiveIntense: 3,
    threshold: 3,
    intenseRuns: [{ startSceneRef: "s2", endSceneRef: "s4", count: 3 }],
  });
  // The scene without a role ends the first run; otherwise s1 to s4 would reach the threshold.
  expect(computePacingBreathHotspot(chapter("推进", "高潮", undefined, "推进"))).toMatchObject({
    breached: false,
    intenseRuns: [
      { startSceneRef: "s1", endSceneRef: "s2", count: 2 },
      { startSceneRef: "s4", endSceneRef: "s4", count: 1 },
    ],
  });
});

test("a chapter without pacing roles is not measured", () => {
  // An empty role counts as none, so the last chapter has scenes but no data.
  for (const scenes of [undefined, [], chapter(undefined, "", undefined)]) {
    expect(computePacingBreathHotspot(scenes)).toMatchObject({ note: "no-pacing-data", intenseRuns: [] });
  }
});
