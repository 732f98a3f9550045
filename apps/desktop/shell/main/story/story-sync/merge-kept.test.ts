/*
 * Checks mergeKept with a table of stored value, given value and expected result. Every row is
 * also merged a second time, since the same patch may arrive again and must then change nothing.
 */
import { expect, it } from "vitest";
import { mergeKept } from "./merge-kept";

const friends = { id: "a-b", from: "a", to: "b", sourceRefs: ["第1章"] };
/**
 * The note is missing from the given item in the test below, so it shows that overlaying keeps
 * members that were left out.
 */
const points = [{ refId: "s1", characters: [{ characterId: "lin", emotion: "不安" }], note: "雨" }];

it.each([
  ["lists grow", { edges: [friends] }, { edges: [{ id: "b-c" }] }, { edges: [friends, { id: "b-c" }] }],
  [
    "an item that is there is overlaid, at every depth",
    { points },
    { points: [{ refId: "s1", characters: [{ characterId: "lin", emotion: "释然" }] }, { refId: "s2" }] },
    { points: [{ ...points[0], characters: [{ characterId: "lin", emotion: "释然" }] }, { refId: "s2" }] },
  ],
  [
    "what is there in other words or with more members is not doubled",
    { taboos: ["点灯"], turning_points: [{ turning_point: "拜师", linked_episode_ids: ["e1"] }] },
    { taboos: ["点灯", "回头"], turning_points: [{ turning_point: "拜师" }, { turning_point: "叛师" }] },
    {
      taboos: ["点灯", "回头"],
      turning_points: [{ turning_point: "拜师", linked_episode_ids: ["e1"] }, { turning_point: "叛师" }],
    },
  ],
  [
    "nothing takes nothing away",
    { basics: { age: "17", aliases: ["阿晚"] }, summary: "渔家女" },
    { basics: { age: "18", aliases: [] }, summary: "", narrative: null },
    { basics: { age: "18", aliases: ["阿晚"] }, summary: "渔家女", narrative: null },
  ],
  ["a name that every record has is one like any other", {}, JSON.parse('{"__proto__":{"a":1}}'), {}],
])("%s", (_, stored, given, expected) => {
  // In the last row JSON.parse is needed to get an own member called __proto__; an object literal
  // would set the prototype instead.
  const merged = mergeKept(stored, given);
  expect(merged).toMatchObject(expected);
  expect(mergeKept(merged, given)).toEqual(merged);
  // Fails if merging assigned that member and so replaced the prototype.
  expect(Object.getPrototypeOf(merged)).toBe(Object.prototype);
});
