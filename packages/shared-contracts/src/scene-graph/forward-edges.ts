import type { SceneEdge, SceneEdgeType, SceneGraph } from "./scene-records";

/** The edge types that carry the causal order of the story, which must stay free of loops. */
export const FORWARD_EDGE_TYPES: ReadonlySet<SceneEdgeType> = new Set(["CAUSAL", "SUSPENSE"]);

/** From a scene id to the ids that its forward edges lead to, in the order of the edges. */
export type ForwardAdjacency = Map<string, string[]>;

export function forwardEdges(graph: SceneGraph): SceneEdge[] {
  return graph.edges.filter((edge) => FORWARD_EDGE_TYPES.has(edge.type));
}

export function buildForwardAdjacency(graph: SceneGraph): ForwardAdjacency {
  return adjacencyOver(
    graph.nodes.map((scene) => scene.id),
    forwardEdges(graph),
  );
}

/** The adjacency of `edges`, with a key for each of `sceneIds` first and then for every other id that an edge names. */
export function adjacencyOver(sceneIds: Iterable<string>, edges: readonly SceneEdge[]): ForwardAdjacency {
  const adjacency: ForwardAdjacency = new Map();
  for (const id of sceneIds) adjacency.set(id, []);
  for (const { from, to } of edges) {
    const successors = adjacency.get(from);
    if (successors) successors.push(to);
    else adjacency.set(from, [to]);
    if (!adjacency.has(to)) adjacency.set(to, []);
  }
  return adjacency;
}
