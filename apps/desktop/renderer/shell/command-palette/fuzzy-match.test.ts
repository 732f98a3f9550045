/*
 * Pins down the scores of `fuzzyMatch` and the order that `matchesOf` makes of them.
 */
import { expect, it } from "vitest";
import { fuzzyMatch } from "./fuzzy-match";
import { matchesOf } from "./matches";

// For "op" in "Bottom Panel", "o" at 1 adds 2 and "p" at 7 adds 6, which makes 8.
it.each([
  ["", "Save", 0],
  ["op", "Open Project", 0],
  ["op", "Bottom Panel", 8],
  ["s", "Settings", 0],
  ["s", "Close", 4],
  ["sv", "Save Version", 2],
  ["vs", "Save", -1],
  ["版本", "保存版本", 3],
])("scores %j in %j with %i", (query, text, score) => {
  expect(fuzzyMatch(query, text)).toBe(score);
});

it("lists the closest first and keeps the order of equal ones", () => {
  const labels = ["Close", "Save", "Save Version", "Settings", "About"];
  // Three labels score 0 and keep their order; "Close" scores 4.
  expect(matchesOf("s", labels, (label) => label)).toEqual(["Save", "Save Version", "Settings", "Close"]);
  expect(matchesOf("sv", labels, (label) => label)).toEqual(["Save", "Save Version"]);
});
