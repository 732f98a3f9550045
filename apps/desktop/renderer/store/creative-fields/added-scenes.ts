import { recordOf, type SceneGraph } from "@tessary/shared-contracts";

/** The scenes of `next` that `present` lacks; none unless both are scene graphs. */
export function diffAddedNodeIds(present: unknown, next: unknown): string[] {
  if (!isSceneGraphLike(present) || !isSceneGraphLike(next)) return [];
  const presentIds = new Set(present.nodes.map(({ id }) => id));
  return next.nodes.map(({ id }) => id).filter((id) => !presentIds.has(id));
}

/** Whether the stored value can be drawn as a structure. Its scenes have not been checked. */
export function isSceneGraphLike(value: unknown): value is Pick<SceneGraph, "nodes" | "lines" | "edges"> {
  const { nodes, lines, edges } = recordOf(value) ?? {};
  return Array.isArray(nodes) && Array.isArray(lines) && Array.isArray(edges);
}
