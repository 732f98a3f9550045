/*
 * Checks which reasons are given for each state of an index, and that the advice on what to do
 * closes the list.
 */
import { expect, it } from "vitest";
import { degradedLines } from "./degraded-lines";

// A row holds its name, the state, and the expected reasons without the closing advice.
it.each<[string, Parameters<typeof degradedLines>[0], unknown[]]>([
  [
    "vectors of several models",
    { pending: 0, storedModels: ["a", "b"], configuredModelId: "a" },
    [{ key: "kbIndex.degradedMixed", values: { n: 2 } }],
  ],
  [
    "vectors of another model",
    { pending: 0, storedModels: ["a"], configuredModelId: "b" },
    [{ key: "kbIndex.degradedModel", values: { stored: "a", configured: "b" } }],
  ],
  [
    "vectors that are missing",
    { pending: 5, storedModels: ["b"], configuredModelId: "b" },
    [{ key: "kbIndex.degradedPending", values: { n: 5 } }],
  ],
  ["no model to compare with", { pending: 0, storedModels: ["a", "b"], configuredModelId: null }, []],
])("%s", (_, status, lines) => {
  // The advice is added here for all rows, so the row without a configured model expects it alone.
  expect(degradedLines(status)).toEqual([...lines, { key: "kbIndex.degradedAction" }]);
});
