/*
 * Checks the parts of the picture editor that only calculate: sizes, crops, colours and the
 * history. They take plain values, so no canvas is needed.
 */
import { expect, it } from "vitest";
import { withAlpha } from "./draw";
import { addStep } from "./edit-history";
import { cropRegion, normalizeRect, workingSize } from "./geometry";

// The longer side decides: 1400 / 3000 makes 933 of 2000. In the last case the width would round
// to 0 and is raised to 1.
it.each([
  [
    { width: 3000, height: 2000 },
    { width: 1400, height: 933 },
  ],
  [
    { width: 800, height: 600 },
    { width: 800, height: 600 },
  ],
  [
    { width: 1, height: 9000 },
    { width: 1, height: 1400 },
  ],
])("edits %o as %o", (size, expected) => {
  expect(workingSize(size)).toEqual(expected);
});

// In the second case the selection starts at -30.5 and is 70.5 wide, of which 40 lie on the layer.
// The last one starts past the final column and still gets that one pixel.
it.each([
  ["inside", [10.7, 20.2], [50.9, 80.4], { x: 10, y: 20, width: 40, height: 60 }],
  ["from inside to beyond the left edge", [40, 10], [-30.5, 60], { x: 0, y: 10, width: 40, height: 50 }],
  ["beyond the far corner", [90, 90], [300, 300], { x: 90, y: 90, width: 10, height: 10 }],
  ["on the very edge", [100, 0], [120, 20], { x: 99, y: 0, width: 1, height: 20 }],
] as const)("cuts a selection %s", (_, [startX, startY], [endX, endY], expected) => {
  const rect = normalizeRect({ x: startX, y: startY }, { x: endX, y: endY });
  expect(cropRegion(rect, { width: 100, height: 100 })).toEqual(expected);
});

it("makes a colour see-through", () => {
  expect([withAlpha("#abc", 0.45), withAlpha("1677ff", 1)]).toEqual([
    "rgba(170, 187, 204, 0.45)",
    "rgba(22, 119, 255, 1)",
  ]);
});

// Of the 81 steps, step 0 and the newest 50 remain, which are 31 to 80.
it("keeps the first step and the newest, and forgets what was taken back", () => {
  let history = { steps: [] as number[], index: -1 };
  for (let step = 0; step <= 80; step += 1) history = addStep(history, step) as typeof history;
  expect([history.steps.length, history.steps[0], history.steps[1], history.steps.at(-1)]).toEqual([51, 0, 31, 80]);
  expect(addStep({ steps: [0, 1, 2], index: 0 }, 9)).toEqual({ steps: [0, 9], index: 1 });
});
