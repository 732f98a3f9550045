/*
 * Checks which rows of a long list are drawn and how much padding replaces the rest, without a
 * browser.
 */
import { expect, it } from "vitest";
import { rowOffsets, rowsToDraw } from "./row-window";

/**
 * Rows are 48 pixels high and the box holds ten of them.
 */
const drawn = (rowCount: number, top: number, height = 480) => {
  const { startIndex, endIndex, padTop, padBottom, virtualized } = rowsToDraw(rowOffsets(rowCount, 48), {
    top,
    height,
  });
  return [startIndex, endIndex, padTop, padBottom, virtualized];
};

// At 960 the first row beginning later is 21; less 1 and the overscan of 6 that is 14, and 14 × 48
// gives the 672 above. Fifteen rows are 720 pixels, just 1.5 boxes, and are drawn whole.
it.each([
  ["the beginning", 100, 0, [0, 15, 0, 4032, true]],
  ["further down", 100, 960, [14, 49, 672, 2400, true]],
  ["half way down, to the end", 100, 2400, [44, 99, 2112, 0, true]],
  ["a few screens of a long list", 20_000, 480_000, [9_994, 10_062, 479_712, 476_976, true]],
  ["all of a list that is hardly higher than its box", 15, 0, [0, 14, 0, 0, false]],
  ["a part of one that is", 16, 0, [0, 15, 0, 0, true]],
  ["nothing of an empty list", 0, 0, [0, -1, 0, 0, false]],
])("draws %s", (_place, rowCount, top, expected) => {
  expect(drawn(rowCount, top)).toEqual(expected);
});

it("draws every row of a box without a height, and counts rows of unknown height as usual ones", () => {
  expect(drawn(100, 0, 0)).toEqual([0, 99, 0, 0, false]);
  expect(rowOffsets(3, [40, 0])).toEqual([0, 40, 70, 100]);
});
