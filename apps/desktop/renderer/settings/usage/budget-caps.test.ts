/*
 * Pins the order of the reasons and the rounding: "NaN" outranks the zero beside it, equal lines
 * are not crossed, and "0.004" counts as zero because it is rounded first.
 */
import { expect, test } from "vitest";
import { capsProblem, readCaps, typedCaps } from "./budget-caps";

test.each([
  ["", "", undefined],
  ["100", " ", undefined],
  ["100", "100", undefined],
  ["NaN", "0", "invalid"],
  ["", "0", "nonPositive"],
  ["-1", "5", "nonPositive"],
  ["0.004", "5", "nonPositive"],
  ["200", "100", "crossed"],
] as const)("a soft line of %j and a hard one of %j: %s", (soft, hard, problem) => {
  expect(capsProblem({ soft, hard })).toBe(problem);
});

test("lines are kept to the cent, and an empty one is none", () => {
  expect(readCaps({ soft: "12.3456", hard: " " })).toEqual({ softCny: 12.35, hardCny: undefined });
  expect(typedCaps({ hardCny: 40 })).toEqual({ soft: "", hard: "40" });
});
