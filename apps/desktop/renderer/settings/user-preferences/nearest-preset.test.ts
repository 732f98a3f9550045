/*
 * Checks nearestPreset with the real presets: an exact hit, ties such as 1.075 falling to 1, and 2
 * beyond the largest.
 */
import { INTERFACE_SCALE_PRESETS } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { nearestPreset } from "./nearest-preset";

test.each([
  [1.15, 1.15],
  [0.9, 0.85],
  [1.075, 1],
  [0.925, 0.85],
  [2, 1.3],
])("a scale of %f counts as %f", (scale, preset) => {
  expect(nearestPreset(scale, INTERFACE_SCALE_PRESETS)).toBe(preset);
});
