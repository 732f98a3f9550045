/*
 * Feeds sketched stories to `validateSceneGraph` and compares the findings, mostly as short
 * strings. `check` joins a finding's code with its target ids, so the expected lists also fix the
 * order in which findings come out. Exemptions are tested by severity, and the Chinese wording by
 * whole messages.
 */
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import { validateSceneGraph } from "./structure-checks";

type Sketch = Parameters<typeof sketchGraph>[0];

const check = (sketch: Sketch) =>
  validateSceneGraph(sketchGraph(sketch)).map(({ code, targets }) => [code, ...targets.map(({ id }) => id)].join(" "));

// In the third row A reaches T through X, although X lies on no line, while B comes after T and
// cannot get back; `idle` has no scenes and so no finding. In the last row A repeats the tag x yet
// gives one finding, the edge N~M gives one for two missing ends, and A counts as connected
// because A>M touches it.
test.each<[string, Sketch, string[]]>([
  ["an empty story has no faults", {}, []],
  [
    "converging lines need a target that exists",
    { lines: { a: {}, b: { convergence_target: "Z" } } },
    ["missing-convergence-target a", "dangling-convergence-target b"],
  ],
  [
    "every scene of a converging line leads to its target, over whatever other scenes",
    {
      scenes: { A: { lineTags: ["a"] }, X: { origin_ref: "A" }, T: { lineTags: ["a"] }, B: { lineTags: ["a"] } },
      edges: ["A>X", "X~T", "T>B"],
      lines: { a: { convergence_target: "T" }, idle: { convergence_target: "T" } },
    },
    ["unreachable-line B"],
  ],
  [
    "a target that no edge touches is reached by itself alone",
    { scenes: { T: { lineTags: ["a"] } }, lines: { a: { convergence_target: "T" } } },
    ["isolated-node T"],
  ],
  [
    "a parallel world hangs on an event or a theme; offline and side lines on nothing",
    {
      lines: {
        a: { topology_role: "parallel-worldview" },
        b: { topology_role: "parallel-worldview", themeRef: "loss" },
        c: { topology_role: "offline" },
        d: { topology_role: "side" },
      },
    },
    ["missing-mesh-mapping a"],
  ],
  [
    "broken references are named, and both ends of an edge",
    { scenes: { A: { lineTags: ["x", "y", "x"] }, B: {} }, edges: ["A>M", "N~M"] },
    ["dangling-line-tag A", "dangling-edge-endpoint A>M", "dangling-edge-endpoint N~M", "isolated-node B"],
  ],
])("%s", (_, sketch, found) => {
  expect(check(sketch)).toEqual(found);
});

test("IF branches are followed from the scene where the first edge leaves the canon", () => {
  const lines = { if: { topology_role: "if-branch" }, empty: { topology_role: "if-branch" } } as const;
  const branch = { lineTags: ["if"], origin_ref: "A" };
  const scenes = {
    A: {},
    F: { role: "fork-point" },
    X: branch,
    Y: branch,
    Z: { ...branch, origin_ref: "gone" },
  } as const;
  const sketch = (edges: string[]): Sketch => ({ scenes: structuredClone(scenes) as Sketch["scenes"], edges, lines });

  // F>X is the first edge in the list that enters the branch, so F is the fork and its role fits.
  // X and Y follow from it, but Z only points into Y and is not reached.
  expect(check(sketch(["F>X", "A>X", "X>Y", "A>F", "Z>Y"]))).toEqual([
    "if-branch-dangling-origin Z",
    "if-branch-orphan Z",
  ]);
  // With A>X listed first the fork is A, which lacks the "fork-point" role.
  expect(check(sketch(["A>X", "F>X", "X>Y", "Y>Z"]))).toEqual([
    "if-branch-dangling-origin Z",
    "if-branch-fork-point-role A",
  ]);
  // No edge enters from the canon, so the line itself is reported and its scenes are not called
  // orphans.
  expect(check(sketch(["A>F", "X>Y", "Y>Z"]))).toEqual([
    "if-branch-dangling-origin Z",
    "if-branch-missing-fork-point if",
  ]);
});

test("an exempted finding is only for information, when the exemption covers all of it", () => {
  const loop = { scenes: { A: {}, B: {} }, edges: ["A>B", "B>A"] };
  const severity = (scope?: string, check = "causal-cycle") =>
    validateSceneGraph(sketchGraph({ ...loop, overrides: [{ check, scope }] }))[0]?.severity;
  expect(severity()).toBe("info");
  // Splitting "," leaves no ids, which counts as no scope at all.
  expect(severity(",")).toBe("info");
  expect(severity("B,A,C")).toBe("info");
  expect(severity("A")).toBe("error");
  // The scope is split without trimming, so " B" does not match B.
  expect(severity("A, B")).toBe("error");
  expect(severity(undefined, "isolated-node")).toBe("error");
});

test("messages speak of scenes by the names that the author gave them", () => {
  const graph = sketchGraph({ scenes: { A: { title: "雨夜" }, B: { lineTags: ["x", "y"] } } });
  // The second A shares an id with the first, so one message covers both and uses the first title.
  graph.nodes.push({ ...graph.nodes[0]!, title: "同名" });
  expect(validateSceneGraph(graph).map((issue) => issue.message)).toEqual([
    "场景「B」标记了不存在的叙事线（x, y）。",
    "场景「雨夜」没有任何连边，孤立地悬在结构之外（草稿期合法）。",
    "场景「B」没有任何连边，孤立地悬在结构之外（草稿期合法）。",
  ]);
});
