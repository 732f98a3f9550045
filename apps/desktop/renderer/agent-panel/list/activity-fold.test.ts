/*
 * Each row sends a list of events through nextFold, starting from CLOSED_FOLD, and compares isOpen
 * after every event, not just the last, so that a wrong step in the middle fails as well.
 */
import { expect, it } from "vitest";
import { type ActivityFoldEvent, CLOSED_FOLD, nextFold } from "./activity-fold";

it.each<[string, ActivityFoldEvent[], boolean[]]>([
  ["opens once by itself, and closes again", ["began", "ended", "began"], [true, false, false]],
  ["stays open where the author opened it", ["toggled", "began", "ended", "began"], [true, true, true, true]],
  ["stays closed where the author closed it", ["began", "toggled", "ended", "began"], [true, false, false, false]],
  ["belongs to the author after a press", ["began", "toggled", "toggled", "ended"], [true, false, true, true]],
])("%s", (_, events, expected) => {
  let fold = CLOSED_FOLD;
  const seen = events.map((event) => {
    fold = nextFold(fold, event);
    return fold.isOpen;
  });
  expect(seen).toEqual(expected);
});
