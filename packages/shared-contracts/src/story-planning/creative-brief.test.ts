/*
 * Pins down what the brief and preference schemas fill in, drop and refuse. Whole parsed objects
 * are compared, so a changed default or an unknown key that slips through shows up at once.
 */
import { expect, test } from "vitest";
import { creativeBriefSchema } from "./creative-brief";
import { creativePreferencesSchema } from "./creative-preferences";

test("a brief needs nothing but the author's first idea, which may be empty", () => {
  // `mood` is not a field of the brief, so parsing drops it instead of refusing the input.
  expect(creativeBriefSchema.parse({ rawRequirement: "", mood: "冷" })).toEqual({
    taboos: [],
    userConstraints: [],
    rawRequirement: "",
    genre_tags: [],
    commitments: [],
    shuangdian_preferences: [],
  });
});

test.each([
  [{}, "rawRequirement"],
  [{ rawRequirement: "", taboos: [""], genre_tags: [""] }, "genre_tags.0"],
  [{ rawRequirement: "", commitments: [{ type: "HE" }] }, "commitments.0.content"],
  [{ rawRequirement: "", structure_pattern: "Blank" }, "structure_pattern"],
  [{ rawRequirement: "", theme: null }, "theme"],
])("%j is refused for its %s", (brief, path) => {
  // Exactly one issue may come back: in the second row the empty taboo passes and only the empty
  // genre tag is refused.
  expect(creativeBriefSchema.safeParse(brief).error?.issues.map((issue) => issue.path.join("."))).toEqual([path]);
});

test("each axis of the preferences has tiers of its own", () => {
  // The note has exactly 4000 characters, the most allowed, so the one added below makes it too
  // long.
  const preferences = { arc_timing: "upfront", world_depth: "upfront", note: "慢".repeat(4000) };
  expect(creativePreferencesSchema.parse(preferences)).toEqual(preferences);
  expect(creativePreferencesSchema.safeParse({ world_depth: "framework" }).success).toBe(false);
  expect(creativePreferencesSchema.safeParse({ note: `${preferences.note}。` }).success).toBe(false);
});
