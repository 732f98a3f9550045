/*
 * Checks that `withCategory` answers in the table's order, not in that of ticking, and undefined
 * for none.
 */
import { expect, it } from "vitest";
import { withCategory } from "./gear-options";

it("keeps the categories in their order, and at least one of them", () => {
  expect(withCategory(["direction_turn"], "protagonist_safety", true)).toEqual([
    "protagonist_safety",
    "direction_turn",
  ]);
  expect(withCategory(["information_gap"], "information_gap", false)).toBeUndefined();
});
