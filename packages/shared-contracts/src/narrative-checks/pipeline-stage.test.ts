/*
 * Checks how stored, unchecked project parts are turned into counts and flags, with malformed
 * values passed in on purpose.
 */
import { expect, test } from "vitest";
import { computePipelineStage, preferencesIndicateSet, worldSettingHasContent } from "./pipeline-stage";

test("a project that holds only its own name is a cold start", () => {
  // The requirement equals the name once trimmed, and an empty list, a blank text and a nested
  // record are no world content.
  const created = {
    metaName: "长夜",
    rawRequirement: " 长夜 ",
    worldSetting: { rules: [], history: " ", map: { a: 1 } },
  };
  expect(computePipelineStage(created)).toMatchObject({ coldStart: true, hasInspirationRecorded: false });
  // Preferences are reported but do not end a cold start.
  expect(computePipelineStage({ ...created, creativePreferences: { note: "慢慢来" } })).toMatchObject({
    coldStart: true,
    preferencesSet: true,
  });
  // Any item in the outline list counts as an episode, even null.
  expect(computePipelineStage({ ...created, episodeOutlines: [null] }).coldStart).toBe(false);
  expect(computePipelineStage({ ...created, rawRequirement: "一个守夜人" }).coldStart).toBe(false);
});

test("stations are counted whatever stands in the file", () => {
  const curve = { character_id: "c1", start_state: "懦弱" };
  // Cards without a filled type and items that are not records drop out, leaving one character and
  // one world entry. The two curves are identical and count once.
  expect(
    computePipelineStage({
      assetCards: [{ type: "character" }, { type: "location" }, { type: "" }, {}, "李玄", []],
      worldSetting: { rules: ["灵气"] },
      outlinePhases: [{}, 1],
      sceneNodes: [{}, {}, {}, null],
      growthCurveRaw: [curve, curve],
      episodeOutlines: ["第一集"],
      settingsPresent: true,
    }),
  ).toEqual({
    coldStart: false,
    hasInspirationRecorded: false,
    characterCardCount: 1,
    worldEntryCount: 1,
    hasWorldSetting: true,
    outlinePhaseCount: 1,
    sceneNodeCount: 3,
    growthCurveCount: 1,
    episodeCount: 1,
    writeReadyLikely: true,
    preferencesSet: false,
  });
  // Values that are not lists count as zero.
  expect(computePipelineStage({ assetCards: "很多", sceneNodes: {}, episodeOutlines: 3 }).coldStart).toBe(true);
});

test("blank answers are no answers", () => {
  expect([{ note: " " }, { arc_timing: "" }, "upfront", { arc_timing: "upfront" }].map(preferencesIndicateSet)).toEqual(
    [false, false, false, true],
  );
  // A list is not a record, so its content does not count.
  expect([null, ["灵气"], { era: "唐" }].map(worldSettingHasContent)).toEqual([false, false, true]);
});
