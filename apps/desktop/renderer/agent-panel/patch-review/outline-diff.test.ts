/*
 * Fixes how outlines and episode lists are compared: what is dropped from malformed input, what is
 * matched by id and what by place, and in which order changes are listed. The tests pass plain
 * literals straight to the functions and share nothing but two small builders.
 */
import { expect, it } from "vitest";
import {
  diffConstraints,
  diffEpisodes,
  diffOutline,
  firstAddedPhaseId,
  isStructuredDiffable,
  prettyPatchData,
} from "./outline-diff";

/**
 * `more` is spread last, so it can replace the title as well as add fields.
 */
const phase = (id: string, more: object = {}) => ({ id, title: `卷${id}`, ...more });
const anchor = (label: string, more: object = {}) => ({ type: "core-anchor", label, ...more });

it("compares an outline with one that is missing, without tripping over what a model left out", () => {
  // Mixes usable entries with ones the diff has to drop: the number 7 among the constraints, a
  // phase without a title, a bare string as a phase, and a turning point of the type "twist".
  const proposed = {
    main_goal: "寻灯",
    characters: "",
    constraints: ["不写战争", 7],
    phases: [phase("1"), { id: "2" }, "third", phase("4", { estimated_chapters: "很多" })],
    major_turning_points: [anchor("沉钟"), { type: "twist", label: "?" }],
  };
  const diff = diffOutline(undefined, proposed);
  // Phases "1" and "4" remain; the latter loses its unusable estimate but stays. The empty
  // `characters` counts as a rewrite, because an empty text is not the same as a missing one here.
  expect(diff.stats).toEqual({ addedPhases: 2, addedTurningPoints: 1, coreRewrites: 2 });
  expect(diff.core).toMatchObject([
    { key: "main_goal", kind: "added", after: "寻灯" },
    { key: "characters", kind: "added", after: "" },
  ]);
  expect(diff.constraints).toEqual([{ kind: "added", after: "不写战争" }]);
  // "1" is known and "2" is dropped for want of a title, which makes "4" the first new one.
  expect(firstAddedPhaseId({ phases: [phase("1")] }, proposed)).toBe("4");
  expect(diffOutline(proposed, proposed)).toMatchObject({ core: [], phases: [], turningPoints: [], constraints: [] });
});

it("knows phases by their id, and lists last what has gone", () => {
  const before = [phase("1"), phase("2", { goal: "登岸", estimated_chapters: 9 }), phase("3")];
  // Phase "1" moves and gains an empty goal. Neither is a change: phases are matched by id, and an
  // absent goal reads as an empty one, so "1" is missing from the result.
  const after = [phase("4"), phase("2", { title: "潮", estimated_chapters: 12 }), phase("1", { goal: "" })];
  expect(diffOutline({ phases: before }, { phases: after }).phases).toMatchObject([
    { kind: "added", phase: { id: "4" } },
    {
      kind: "changed",
      changes: [
        { key: "title", oldText: "卷2", newText: "潮" },
        { key: "goal", oldText: "登岸", newText: "" },
        { key: "estimated_chapters", oldText: "9", newText: "12" },
      ],
    },
    { kind: "removed", phase: { id: "3" } },
  ]);
});

it("knows turning points and constraints by their places", () => {
  const before = { major_turning_points: [anchor("一"), anchor("二")] };
  const after = { major_turning_points: [anchor("零"), anchor("一"), anchor("二", { description: "细" })] };
  // Putting "零" in front shifts the others: "一" meets "零", "二" meets "一", and the last "二" finds
  // no partner and counts as added.
  expect(diffOutline(before, after).turningPoints.map(({ kind }) => kind)).toEqual(["changed", "changed", "added"]);
  // Two constraints that trade places are two changes, not a move.
  expect(diffConstraints(["甲", "乙", "丙"], ["乙", "甲"]).map(({ kind }) => kind)).toEqual([
    ...["changed", "changed", "removed"],
  ]);
});

it("finds episodes that moved or changed in any text", () => {
  const episode = (id: string, index: number, hook = "") => ({ id, title: "集", index, hook });
  const { entries, stats } = diffEpisodes(
    [episode("a", 1), episode("b", 2), episode("c", 3), episode("gone", 4)],
    [episode("a", 2), episode("b", 2, "钟声"), episode("c", 3), episode("new", 4)],
  );
  // "a" has a new index and "b" a new hook, while "c" is equal and left out. "new" does not
  // replace "gone" although both have index 4, as their ids differ.
  expect(entries.map(({ kind }) => kind)).toEqual(["changed", "changed", "added", "removed"]);
  expect(stats).toEqual({ added: 1, changed: 2, removed: 1 });
});

it("shows everything else as text", () => {
  // Each field demands its own shape: an array for the episodes, a record for the outline.
  expect([isStructuredDiffable("episode_outlines", {}), isStructuredDiffable("outline", [])]).toEqual([false, false]);
  const circle: Record<string, unknown> = {};
  // A value that contains itself makes `JSON.stringify` throw, which tests the last resort of
  // `prettyPatchData`.
  circle.self = circle;
  expect([undefined, "原文", { a: 1 }, circle].map(prettyPatchData)).toEqual([
    ...["undefined", "原文", '{\n  "a": 1\n}', "[object Object]"],
  ]);
});
