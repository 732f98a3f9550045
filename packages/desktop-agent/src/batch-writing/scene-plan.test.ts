/*
 * Checks how a batch is ordered and cut off. Small graphs are built from short texts and run
 * through the real schema; the ordering is tested alone first, then the whole plan on one shared
 * story. Two tables hold the plans that succeed and those that are refused, so a new kind of
 * selection needs only a new row.
 */
import { type SceneGraph, type SceneNode, sceneGraphSchema } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { type BatchSelection, resolveBatchScenePlan, topoSortSelected } from "./scene-plan";

type Scene = Partial<SceneNode> & { id: string };

function graph(scenes: readonly Scene[], edges: readonly string[] = []): SceneGraph {
  return sceneGraphSchema.parse({
    lines: [
      { id: "main", name: "主线" },
      { id: "empty", name: "空线" },
      { id: "if", name: "若她没走", topology_role: "if-branch" },
    ],
    nodes: scenes.map((scene) => ({
      lineTags: ["main"],
      storyTime: 0,
      presentationOrder: { chapter: 0, pos: 0 },
      ...scene,
    })),
    edges: edges.map((edge) => {
      // "b>a" reads as b causing a. An edge text with the letter c in it becomes SUSPENSE, so the
      // ids chosen for a test also choose the edge type.
      const [from, to] = edge.split(">");
      return { id: edge, from, to, type: edge.includes("c") ? "SUSPENSE" : "CAUSAL" };
    }),
  });
}

const orderOf = (scenes: readonly Scene[], edges?: readonly string[]) =>
  topoSortSelected(graph(scenes, edges), new Set([...scenes.map(({ id }) => id)])).join("");

it("puts causes before effects, and lets story time decide between scenes that are free", () => {
  const at = (id: string, storyTime: number, chapter = 0, pos = 0): Scene => ({
    id,
    storyTime,
    presentationOrder: { chapter, pos },
  });
  // The cause wins over the clock: b happens at 5 and still comes before a at 1.
  expect(orderOf([at("a", 1), at("b", 5)], ["b>a"])).toBe("ba");
  // With equal story times, chapter decides, then position, then id: c and d tie down to the id, b
  // has the later position, a the later chapter.
  expect(orderOf([at("a", 1, 2), at("b", 1, 1, 1), at("c", 1, 1), at("d", 1, 1)])).toBe("cdba");
  // A freed effect comes before what was free already but happens later.
  expect(orderOf([at("a", 1), at("b", 2), at("c", 9)], ["a>b", "a>b"])).toBe("abc");
  // Only c is free, since its cause lies outside the selection. a and b wait for each other and d
  // waits for b, so these three follow by time: d, a, b.
  expect(orderOf([at("a", 1), at("b", 2), at("c", 9), at("d", 0)], ["a>b", "b>a", "b>d", "outside>c"])).toBe("cdab");
  // A selected id without a node sorts as if it happened last.
  expect(topoSortSelected(graph([at("b", 7)]), new Set(["a", "b"]))).toEqual(["b", "a"]);
});

/**
 * s3 is the only scene with an anchor role, s4 lies beyond it, "aside" is on no line and "s1__if"
 * only on the branch.
 */
const story = graph(
  [
    { id: "s1", storyTime: 1 },
    { id: "s2", storyTime: 2 },
    { id: "s3", storyTime: 3, role: "fork-point" },
    { id: "s4", storyTime: 4 },
    { id: "aside", storyTime: 0, lineTags: [] },
    { id: "s1__if", storyTime: 1, lineTags: ["if"] },
  ],
  ["s1>s2"],
);

// Scenes given by id overrule the line, which then drops out of the plan. Duplicates collapse, and
// s4 is cut off because s3 closes the batch first.
it.each<[BatchSelection, string[], string, string?]>([
  [{ lineTag: "main" }, ["s1", "s2", "s3"], "s3", "main"],
  [{ lineTag: "main", targetAnchorSceneId: "s4" }, ["s1", "s2", "s3", "s4"], "s4", "main"],
  [{ targetAnchorSceneId: "s1" }, ["aside", "s1"], "s1"],
  [{ targetAnchorSceneId: "s4" }, ["aside", "s1", "s2", "s3", "s4"], "s4"],
  [{ sceneIds: ["s4", "s3", "s2", "s2"], lineTag: "main" }, ["s2", "s3"], "s3"],
  [{ sceneIds: ["s4", "s1"], targetAnchorSceneId: "s4" }, ["s1", "s4"], "s4"],
])("%o gives the scenes up to its anchor", (selection, orderedSceneIds, targetAnchorSceneId, lineTag) => {
  const plan = { ok: true, orderedSceneIds, targetAnchorSceneId, ...(lineTag && { lineTag }) };
  expect(resolveBatchScenePlan({ sceneGraph: story, ...selection })).toEqual(plan);
});

it.each<[BatchSelection, string, string]>([
  [{}, "no-selector", "start_batch 需要 lineTag"],
  [{ sceneIds: [] }, "no-selector", "start_batch 需要 lineTag"],
  [{ sceneIds: ["s1", "x", "y"] }, "scene-not-found", "scene_graph 中不存在这些场：x, y"],
  [{ lineTag: "side" }, "line-not-found", "scene_graph 中不存在线「side」"],
  [{ lineTag: "empty" }, "empty-selection", "线「empty」上没有场"],
  [
    { lineTag: "main", targetAnchorSceneId: "aside" },
    "anchor-not-in-selection",
    "「aside」不在选定范围内（线「main」）",
  ],
  [{ sceneIds: ["s1", "s2"] }, "no-anchor", "所选场里没有 typed 锚点"],
])("%o has no clear end: %s", (selection, reason, detail) => {
  // Only a part of the detail is compared, so its wording may grow.
  const refusal = { ok: false, reason, detail: expect.stringContaining(detail) };
  expect(resolveBatchScenePlan({ sceneGraph: story, ...selection })).toEqual(refusal);
});
