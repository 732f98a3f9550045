/*
 * Pins down how edit actions turn one sketched graph into a new one. Most cases go through
 * `apply`, which parses each action before the reducer sees it; those that need another graph, or
 * a key holding undefined, call `applySceneGraphActions` directly. The tests share `graph` as
 * input and yardstick, so they stay independent only while the reducer leaves it unmutated.
 */
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import { applySceneGraphActions, type SceneGraphAction, sceneGraphActionSchema } from "./scene-actions";
import { sceneGraphSchema } from "./scene-records";

/**
 * A's title, role and `storyTime` and the "side" role of `main` differ from the defaults, so an
 * add that laid defaults over an existing record would show.
 */
const graph = sketchGraph({
  scenes: {
    A: { title: "雨夜", role: "core-anchor", storyTime: 4, lineTags: ["main", "love"] },
    B: { lineTags: ["main"] },
  },
  edges: ["A>B"],
  lines: { main: { topology_role: "side" }, love: {} },
});

/** Applies actions as a model would send them. */
const apply = (...actions: unknown[]) =>
  applySceneGraphActions(
    graph,
    actions.map((action) => sceneGraphActionSchema.parse(action)),
  );

test("a new scene or line is complete with little, and the given graph stays as it was", () => {
  const before = structuredClone(graph);
  const after = apply(
    { op: "add_scene", scene: { id: "C" } },
    { op: "update_scene", scene: { id: "C", title: "渡口" } },
    { op: "add_line", line: { id: "war", name: "战线" } },
    { op: "add_edge", edge: { id: "e", from: "B", to: "C", type: "SUSPENSE" } },
  );
  // Parsing would fill in a missing default and drop an unknown key, so equality shows that the
  // result needed neither.
  expect(sceneGraphSchema.parse(after)).toEqual(after);
  expect(after.nodes[2]).toEqual({
    id: "C",
    title: "渡口",
    storyTime: 0,
    presentationOrder: { chapter: 0, pos: 0 },
    role: "normal",
    lineTags: [],
  });
  expect(graph).toEqual(before);
});

test("adding or updating what exists changes only the given fields, each as a whole", () => {
  const after = apply(
    { op: "add_scene", scene: { id: "A", title: "晴日" } },
    { op: "update_scene", scene: { id: "A", lineTags: ["love"] } },
    { op: "add_line", line: { id: "main", name: "大道" } },
    { op: "add_edge", edge: { id: "A>B", type: "SUSPENSE" } },
  );
  // The add finds A and becomes an update, so the role and `storyTime` 4 survive; `lineTags` goes
  // from two tags to the one given, not to a union.
  expect(after.nodes[0]).toEqual({ ...graph.nodes[0], title: "晴日", lineTags: ["love"] });
  expect(after.lines[0]).toEqual({ ...graph.lines[0], name: "大道" });
  expect(after.edges).toEqual([{ ...graph.edges[0], type: "SUSPENSE" }]);
});

test("removing leaves references alone, and a scene added again starts afresh", () => {
  const removed = apply({ op: "remove_scene", id: "A" }, { op: "remove_line", id: "main" });
  // B keeps its tag of the removed line `main`, and the edge A>B outlives its source.
  expect(removed.nodes).toEqual([graph.nodes[1]]);
  expect(removed.edges).toEqual(graph.edges);

  const again = apply({ op: "remove_scene", id: "A" }, { op: "add_scene", scene: { id: "A" } });
  expect(again.nodes.map(({ id, title, role }) => [id, title, role])).toEqual([
    ["B", undefined, "normal"],
    ["A", undefined, "normal"],
  ]);
});

test("of two scenes with one id the first is changed, and both are removed", () => {
  const twins = { ...graph, nodes: [...graph.nodes, { ...graph.nodes[0]!, title: "替身" }] };
  const titled = applySceneGraphActions(twins, [{ op: "update_scene", scene: { id: "A", title: "新" } }]);
  // An update replaces the first match and leaves the twin at the end alone.
  expect(titled.nodes.map((scene) => scene.title)).toEqual(["新", undefined, "替身"]);
  expect(applySceneGraphActions(twins, [{ op: "remove_scene", id: "A" }]).nodes).toEqual([graph.nodes[1]]);
});

test("what names nothing changes nothing", () => {
  // Unlike an add, an update of an unknown id appends nothing, and `fork_branch` has no case in
  // the reducer's switch.
  const after = apply(
    { op: "update_scene", scene: { id: "Z", title: "无" } },
    { op: "update_line", line: { id: "Z", name: "无" } },
    { op: "remove_edge", id: "Z" },
    { op: "fork_branch", fork_from_scene_id: "A", branch_line_id: "if" },
  );
  expect(after).toEqual(graph);
});

test("an incomplete edge or line is left for the parse of the result to refuse", () => {
  const incomplete = apply({ op: "add_edge", edge: { id: "e" } }, { op: "add_line", line: { id: "war" } });
  const paths = sceneGraphSchema.safeParse(incomplete).error?.issues.map((issue) => issue.path.join("."));
  // The indexes count the existing records, one edge and two lines. The new line lacks just its
  // name because `LINE_DEFAULTS` supplies the other required fields.
  expect(paths).toEqual(["edges.1.from", "edges.1.to", "edges.1.type", "lines.2.name"]);
});

test("a field spelled out without a value is cleared", () => {
  const clearing: SceneGraphAction = { op: "update_scene", scene: { id: "A", title: undefined } };
  const [scene] = applySceneGraphActions(graph, [clearing]).nodes;
  // `toEqual` would accept a key holding undefined; this demands that the key itself is gone.
  expect(scene).not.toHaveProperty("title");
  expect(scene?.role).toBe("core-anchor");
});
