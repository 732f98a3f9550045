/*
 * Checks the search for causal loops in two ways. A table of small sketched graphs fixes the
 * severity, number and scene order of the issues. Random edge lists then compare the quick loop
 * test with the full search: they must agree, because the quick one decides whether the search
 * runs.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import { detectCausalCycle, detectCyclesInAdjacency } from "./causal-cycles";
import { buildForwardAdjacency } from "./forward-edges";
import { forwardNetwork } from "./forward-network";

const branchLines = { if1: { topology_role: "if-branch" }, if2: { topology_role: "if-branch" } } as const;
/**
 * The origin_ref puts a scene into a branch; the line tag tells which one.
 */
const copy = (line: string) => ({ origin_ref: "A", lineTags: [line] });

// A loop is listed from the scene where the walk enters it: with B first in the graph, A>B, B>C
// and C~A give B C A. In the loop through two branches, A>X belongs to if1 but X>Y and Y>A to if2,
// so neither group closes.
test.each([
  ["a scene that causes itself", { scenes: { A: {} }, edges: ["A>A"] }, ["error A"]],
  ["suspense closes a loop too", { scenes: { B: {}, A: {}, C: {} }, edges: ["A>B", "B>C", "C~A"] }, ["error B C A"]],
  ["each closing edge counts", { scenes: { A: {}, B: {} }, edges: ["A>B", "B>A", "B~A"] }, ["error A B", "error A B"]],
  [
    "copies loop inside their branch",
    { scenes: { X: copy("if1"), Y: copy("if1") }, edges: ["X>Y", "Y>X"], lines: branchLines },
    ["warning X Y"],
  ],
  [
    "a branch's tag alone leaves a scene in the canon",
    { scenes: { X: { lineTags: ["if1"] }, Y: { lineTags: ["if1"] } }, edges: ["X>Y", "Y>X"], lines: branchLines },
    ["error X Y"],
  ],
  [
    "a loop through two branches is none",
    { scenes: { A: {}, X: copy("if1"), Y: copy("if2") }, edges: ["A>X", "X>Y", "Y>A"], lines: branchLines },
    [],
  ],
  ["a loop of scenes that do not exist", { scenes: { A: {} }, edges: ["A>M", "M>N", "N>M"] }, ["error M N"]],
])("%s", (_, sketch, found) => {
  const issues = detectCausalCycle(sketchGraph(sketch));
  expect(issues.map(({ severity, targets }) => [severity, ...targets.map(({ id }) => id)].join(" "))).toEqual(found);
});

test("a loop is seen at once exactly where the search finds one", () => {
  const scene = fc.constantFrom("A", "B", "C", "D", "E", "F");
  const edge = fc.tuple(scene, scene).map(([from, to]) => `${from}>${to}`);
  fc.assert(
    fc.property(fc.array(edge, { maxLength: 9 }), (edges) => {
      const graph = sketchGraph({ scenes: { C: {}, A: {} }, edges });
      const cycles = detectCyclesInAdjacency(buildForwardAdjacency(graph));
      expect(forwardNetwork(graph).hasLoop()).toBe(cycles.length > 0);
      for (const cycle of cycles) {
        cycle.forEach((id, place) => {
          // The remainder leads from the last scene back to the first, so the closing edge is
          // checked too.
          expect(edges).toContain(`${id}>${cycle[(place + 1) % cycle.length]}`);
        });
      }
    }),
  );
});
