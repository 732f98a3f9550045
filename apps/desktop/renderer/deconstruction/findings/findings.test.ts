/*
 * Pins the order in which findings are told when their rows come in another one.
 */
import { expect, it } from "vitest";
import { findingsByDimension } from "./findings";

it("tells findings in the order of the book, those of whole arcs first", () => {
  // Given back to front. A plain comparison of strings would put "ch:10" before "ch:9", so the
  // number has to be compared as a number.
  const rows = ["ch:10", "ch:9", "arc:0"].map((unit) => {
    const paraRange = { start: 0, end: 1 };
    const finding = {
      insight: unit,
      elaboration: "",
      evidence: [{ paraRange, quote: "灯" }],
      craftHint: { category: "" },
    };
    return { pass: "p4:fubi", unit, payload: { findings: [finding], synthesis: "" } };
  });
  const insights = findingsByDimension(rows).map(({ findings }) => findings.map(({ insight }) => insight));
  expect(insights).toEqual([["arc:0", "ch:9", "ch:10"]]);
});
