/*
 * Checks how stored growth curves of several shapes are read as one list, which path an error
 * reports, and how actions change that list. The curves to be changed are themselves read through
 * the field schema, so their defaults are already filled in.
 */
import { expect, test } from "vitest";
import { applyGrowthCurveActions, growthCurveActionSchema, growthCurveFieldSchema } from "./growth-curves";

const lists = { turning_points: [], regressions: [], linked_episode_ids: [] };

test("the shapes of older projects read as a list", () => {
  expect(growthCurveFieldSchema.parse({ character_id: "c1", start_state: "怯懦" })).toEqual([
    { character_id: "c1", start_state: "怯懦", ...lists },
  ]);
  // Integer-like keys are enumerated first, which puts "7" ahead of c2. A character_id inside the
  // curve wins over its key, so c3 reads as c4.
  const byCharacter = {
    c2: { start_state: "骄傲" },
    c3: { character_id: "c4", start_state: "麻木" },
    7: { start_state: "" },
  };
  expect(growthCurveFieldSchema.parse(byCharacter).map((curve) => curve.character_id)).toEqual(["7", "c2", "c4"]);
  expect(growthCurveFieldSchema.parse({})).toEqual([]);
});

// Each path shows the shape that was chosen: a list index, a field of a single curve, a
// character's key in a map, or the root for null.
test.each([
  [
    [{ character_id: "c1", start_state: "怯懦" }, { character_id: "c2" }],
    [1, "start_state"],
  ],
  [{ character_id: "c1" }, ["start_state"]],
  [{ c1: { start_state: "怯懦", regressions: "无" } }, ["c1", "regressions"]],
  [null, []],
])("an unreadable field names what is wrong: %j", (stored, path) => {
  expect(growthCurveFieldSchema.safeParse(stored).error?.issues.map((issue) => issue.path)).toEqual([path]);
});

test("a character has one arc, and writing to it keeps what is not named", () => {
  const stored = growthCurveFieldSchema.parse([
    { character_id: "c1", start_state: "怯懦", turning_points: [{ turning_point: "独自下山" }] },
    { character_id: "c2", start_state: "骄傲" },
    { character_id: "c2", start_state: "重复" },
  ]);
  const apply = (...actions: object[]) =>
    applyGrowthCurveActions(
      stored,
      actions.map((action) => growthCurveActionSchema.parse(action)),
    );
  // The turning point survives because the action does not name it.
  expect(apply({ op: "add_curve", curve: { character_id: "c1", start_state: "隐忍", desire: "复仇" } })[0]).toEqual({
    ...stored[0],
    start_state: "隐忍",
    desire: "复仇",
  });
  // The c9 inside the patch has no effect; the action's own character_id picks the curve.
  expect(apply({ op: "update_curve", character_id: "c1", patch: { character_id: "c9", need: "原谅" } })[0]).toEqual({
    ...stored[0],
    need: "原谅",
  });
  // Updating a character without a curve changes nothing and creates none.
  expect(apply({ op: "update_curve", character_id: "c9", patch: { need: "原谅" } })).toEqual(stored);
  // Both stored curves of c2 go, not just the first.
  expect(apply({ op: "remove_curve", character_id: "c2" })).toEqual([stored[0]]);
  expect(apply({ op: "add_curve", curve: { character_id: "c3", start_state: "麻木" } }).at(-1)).toEqual({
    character_id: "c3",
    start_state: "麻木",
    ...lists,
  });
});
