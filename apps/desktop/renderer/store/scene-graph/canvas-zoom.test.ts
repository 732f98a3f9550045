/*
 * Checks the zoom arithmetic at its limits and with unusable input, one result per row.
 */
import { expect, it } from "vitest";
import { clampCanvasZoom, fitCanvasZoom, stepCanvasZoom, zoomFromWheel } from "./canvas-zoom";

// The spinning wheel makes the exponential infinite, which must end at the maximum, not at the
// default for non-numbers.
it.each([
  ["too large", clampCanvasZoom(3), 1.5],
  ["no number", clampCanvasZoom(Number.NaN), 1],
  ["a step below the least", stepCanvasZoom(0.05, -1), 0.05],
  ["a step above the greatest", stepCanvasZoom(1.47, 1), 1.5],
  ["a step without a remainder", stepCanvasZoom(0.3, 1), 0.4],
  ["the wheel towards oneself", zoomFromWheel(1, 100), Math.exp(-0.2)],
  ["a wheel that spins away", zoomFromWheel(1, -1e9), 1.5],
  ["content twice as wide", fitCanvasZoom(0.8, 500, 1000), 0.4],
  ["a viewport that is not drawn yet", fitCanvasZoom(0.8, 0, 1000), 0.8],
])("zoom: %s", (_, zoom, expected) => {
  // Compares exactly, without a tolerance for rounding.
  expect(zoom).toBe(expected);
});
