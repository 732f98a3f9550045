import type { SceneGraph, SceneNode } from "./scene-records";

export interface DanglingLineTags {
  /** The scene's id. */
  node: string;
  danglingTags: string[];
}

/** The scenes tagged with lines that do not exist. */
export function findDanglingLineTags(graph: SceneGraph): DanglingLineTags[] {
  const lineIds = new Set(graph.lines.map((line) => line.id));
  return graph.nodes
    .map((scene) => ({ node: scene.id, danglingTags: scene.lineTags.filter((tag) => !lineIds.has(tag)) }))
    .filter(({ danglingTags }) => danglingTags.length > 0);
}

/** The IF branch that a branch scene belongs to; without one its first tag, and for an untagged scene a stand-in. */
export function findBranchLineId(graph: SceneGraph, branchNode: SceneNode): string {
  const branch = graph.lines.find(
    (line) => line.topology_role === "if-branch" && branchNode.lineTags.includes(line.id),
  );
  return branch?.id ?? branchNode.lineTags[0] ?? "__unknown_branch";
}
