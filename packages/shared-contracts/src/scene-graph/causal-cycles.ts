import { groupByKey } from "../record-rules/keyed-list";
import { adjacencyOver, forwardEdges } from "./forward-edges";
import { forwardNetwork } from "./forward-network";
import { findBranchLineId } from "./line-tags";
import { type SceneGraphIssue, sceneTargets } from "./scene-issues";
import type { SceneEdge, SceneGraph, SceneNode } from "./scene-records";

/** Loops of cause and effect, looked for in the canon and in each IF branch apart. */
export function detectCausalCycle(graph: SceneGraph): SceneGraphIssue[] {
  // Most stories have no loop, and to see that is much quicker than to find each one.
  if (!forwardNetwork(graph).hasLoop()) return [];
  const scenesById = new Map(graph.nodes.map((scene) => [scene.id, scene]));
  const edgesByBranch = groupByKey(forwardEdges(graph), (edge) => edgeBranchKey(graph, edge, scenesById));
  const canonEdges = edgesByBranch.get(undefined) ?? [];
  edgesByBranch.delete(undefined);

  const placeOf = new Map([...scenesById.keys()].map((id, place) => [id, place]));
  return [
    ...detectCyclesInAdjacency(adjacencyOver(scenesById.keys(), canonEdges)).map(canonCycle),
    ...[...edgesByBranch.values()].flatMap((edges) =>
      detectCyclesInAdjacency(adjacencyOver(endpoints(edges, placeOf), edges)).map(branchCycle),
    ),
  ];
}

/**
 * The IF branch that an edge belongs to, or undefined for an edge of the canon. Only scenes copied into a branch make
 * an edge a branch edge: a canon scene may carry the branch's tag.
 */
export function edgeBranchKey(
  graph: SceneGraph,
  edge: SceneEdge,
  scenesById: ReadonlyMap<string, SceneNode>,
): string | undefined {
  const target = scenesById.get(edge.to);
  const branchScene = target?.origin_ref ? target : scenesById.get(edge.from);
  return branchScene?.origin_ref ? findBranchLineId(graph, branchScene) : undefined;
}

/** One cycle for each edge that closes a loop. Walks without recursion: a chain may be tens of thousands long. */
export function detectCyclesInAdjacency(adjacency: ReadonlyMap<string, readonly string[]>): string[][] {
  const cycles: string[][] = [];
  const path: { id: string; successors: readonly string[]; cursor: number }[] = [];
  const placeOnPath = new Map<string, number | "finished">();
  const enter = (id: string) => {
    const successors = adjacency.get(id);
    if (!successors || placeOnPath.has(id)) return;
    placeOnPath.set(id, path.length);
    path.push({ id, successors, cursor: 0 });
  };

  for (const root of adjacency.keys()) {
    enter(root);
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const next = top.successors[top.cursor++];
      if (next === undefined) {
        placeOnPath.set(top.id, "finished");
        path.pop();
        continue;
      }
      const place = placeOnPath.get(next);
      if (place === undefined) enter(next);
      else if (place !== "finished") cycles.push(path.slice(place).map(({ id }) => id));
    }
  }
  return cycles;
}

/**
 * The scenes that the edges touch, in the order of the graph, which decides where a loop is entered. Untouched scenes
 * are left out, or a graph with many small branches would be walked whole for each of them.
 */
function endpoints(edges: readonly SceneEdge[], placeOf: ReadonlyMap<string, number>): string[] {
  const touched = new Set(edges.flatMap(({ from, to }) => [from, to]));
  const place = (id: string) => placeOf.get(id) ?? placeOf.size;
  return [...touched].sort((a, b) => place(a) - place(b));
}

function canonCycle(sceneIds: string[]): SceneGraphIssue {
  return {
    code: "causal-cycle",
    severity: "error",
    message: "因果链形成闭环：读者会看到一个没有来源的结果，情节出现可见的洞。",
    targets: sceneTargets(sceneIds),
    suggestion: "打断环中某条因果边，或把它改为非因果的关联。",
  };
}

function branchCycle(sceneIds: string[]): SceneGraphIssue {
  return {
    code: "causal-cycle",
    severity: "warning",
    message: "这条 IF 分支的因果链绕回了它自己：分支里会出现一个没有来源的结果。",
    targets: sceneTargets(sceneIds),
    suggestion: "打断这条分支里的某个环，或把它改为非因果的关联。",
  };
}
