/*
 * Times the pure functions on scene graphs with large input: checking a graph, finding a loop,
 * applying many updates and forking a line. All cases but the loop share one generated graph of
 * 15,000 scenes, and the baseline is a plain pass over its scenes and edges.
 */
import {
  applySceneGraphActions,
  expandForkBranch,
  type SceneGraph,
  type SceneGraphAction,
  validateSceneGraph,
} from "@tessary/shared-contracts";
import { largeSceneGraph } from "./large-scene-graph";
import { measure } from "./measure";

const graph = largeSceneGraph(15_000);
const touchEverything = () => {
  const sceneIds = new Set(graph.nodes.map((scene) => scene.id));
  return graph.edges.filter((edge) => sceneIds.has(edge.from) && sceneIds.has(edge.to)).length;
};

await measure("check 15,000 scenes, 30,000 edges and 40 lines", () => validateSceneGraph(graph), {
  limitMs: 150,
  baseline: touchEverything,
});

const ring: SceneGraph = { ...largeSceneGraph(0), nodes: largeSceneGraph(50_000).nodes };
// Joins each scene to the next, and the remainder closes the ring: scene 49,999 leads to (49,999 +
// 1) % 50,000 = 0. The only loop therefore runs through all the scenes.
ring.edges = ring.nodes.map(({ id }, place) => ({
  id: `ring-${place}`,
  from: id,
  to: ring.nodes[(place + 1) % ring.nodes.length]!.id,
  type: "CAUSAL",
}));
await measure("find a loop of 50,000 scenes", () => validateSceneGraph(ring), { limitMs: 1000 });

/**
 * Every third of 15,000 scenes gives the 5,000 updates.
 */
const updates = graph.nodes
  .filter((_, place) => place % 3 === 0)
  .map(({ id }): SceneGraphAction => ({ op: "update_scene", scene: { id, title: "改名" } }));
await measure("apply 5,000 updates to 15,000 scenes", () => applySceneGraphActions(graph, updates), {
  limitMs: 50,
  baseline: touchEverything,
});

/**
 * Makes line-39 the one main thread. The next step puts each scene without an `origin_ref` on that
 * line alone, so the fork has a long line to follow.
 */
const main = { ...graph, lines: graph.lines.map((line) => ({ ...line, is_main_thread: line.id === "line-39" })) };
main.nodes = graph.nodes.map((scene) => (scene.origin_ref ? scene : { ...scene, lineTags: ["line-39"] }));
await measure("fork the main line of 15,000 scenes at a third", () => {
  const fork = { op: "fork_branch", fork_from_scene_id: "scene-5000", branch_line_id: "what-if" } as const;
  return applySceneGraphActions(main, expandForkBranch(main, fork));
});
