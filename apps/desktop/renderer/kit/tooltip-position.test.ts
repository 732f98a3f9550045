// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { calcPos, type Placement } from "./tooltip-position";

// `calcPos` reads the window's size at each call, and the expected numbers hold only for 800 by
// 600.
beforeEach(() => {
  Object.assign(window, { innerWidth: 800, innerHeight: 600 });
});

const anchor = (left: number, top: number) => ({
  left,
  top,
  right: left + 24,
  bottom: top + 24,
  width: 24,
  height: 24,
});

// After the placement come the anchor's left and top, the bubble's width and height, then x and y.
// Near the lower edge, 570 + (24 - 30) / 2 = 567 is cut to 600 - 30 - 4 = 566.
test.each<[string, Placement, number, number, number, number, number, number]>([
  ["right, centred", "right", 10, 100, 60, 30, 40, 97],
  ["left, centred", "left", 100, 100, 60, 30, 34, 97],
  ["above", "top", 100, 100, 60, 30, 82, 64],
  ["below", "bottom", 100, 100, 60, 30, 82, 130],
  ["not measured yet: not kept inside", "right", 790, 590, 0, 0, 820, 602],
  ["kept above the lower edge", "right", 10, 570, 60, 30, 40, 566],
  ["kept on its side at the right edge", "right", 770, 100, 60, 30, 736, 97],
  ["wider than the window: its beginning shows", "bottom", 100, 100, 900, 30, 4, 130],
])("%s", (_case, placement, left, top, width, height, x, y) => {
  expect(calcPos(anchor(left, top), placement, width, height)).toEqual({ x, y });
});
