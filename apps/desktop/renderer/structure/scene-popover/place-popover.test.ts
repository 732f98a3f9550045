/*
 * Checks the placing and dragging arithmetic with plain numbers, so that no DOM is needed.
 */
import { expect, it } from "vitest";
import { clampDragPosition, placePopover } from "./place-popover";

const PAGE = { left: 0, top: 100, right: 1280, bottom: 800 };

// In the first case 1114 + 320 passes the limit of 1268, so left is 1100 - 14 - 320 = 766. Neither
// side has the height, so top falls to 100 + 12 = 112, which leaves 788 - 112 = 676.
it.each([
  { why: "no room at the right, below or above", at: [1100, 300], height: 500, place: [766, 112, 676] },
  { why: "no room below", at: [200, 700], height: 400, place: [214, 286, 502] },
  { why: "opened without a click", at: [0, 100], height: 400, place: [14, 114, 674] },
  { why: "higher than the page", at: [200, 300], height: 900, place: [214, 112, 676] },
  { why: "wider than the page", at: [150, 300], height: 400, right: 300, place: [12, 314, 474] },
])("stands beside the click and inside the page: $why", ({ at: [x = 0, y = 0], height, right = 1280, place }) => {
  const { left, top, maxHeight } = placePopover({ x, y }, { width: 320, height }, { ...PAGE, right });
  expect([left, top, maxHeight]).toEqual(place);
});

it("keeps its header in the page, wherever it is dragged", () => {
  expect(clampDragPosition(-50, 0, 320, PAGE)).toEqual({ left: 4, top: 104, maxHeight: 692 });
  expect(clampDragPosition(2000, 2000, 320, PAGE)).toEqual({ left: 956, top: 760, maxHeight: 36 });
});
