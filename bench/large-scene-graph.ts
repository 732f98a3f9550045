/*
 * Builds a synthetic scene graph for benchmarks, with the same result for the same number of
 * scenes. The main chain comes first, and the branches then refer to its scenes by their computed
 * ids.
 */
import type { SceneEdge, SceneGraph, SceneLine, SceneNode } from "@tessary/shared-contracts";

/**
 * The structure of a long-running serial: `scenes` scenes in a main chain with two edges each, woven into 40 lines,
 * 28 of them converging on anchors of their own and 8 of them IF branches that split off along the way.
 */
export function largeSceneGraph(scenes: number): SceneGraph {
  const lineCount = 40;
  const branchCount = 8;
  // With 1,000 scenes a branch has 10 and the main chain 1,000 - 8 × 10 = 920, so the total stays
  // exact whatever the rounding.
  const branchLength = Math.floor(scenes / 100);
  const canonLength = scenes - branchCount * branchLength;
  const lines: SceneLine[] = Array.from({ length: lineCount }, (_, index) => ({
    id: `line-${index}`,
    name: `线 ${index}`,
    topology_role: index < branchCount ? "if-branch" : index < 36 ? "converging" : "side",
    displacement: "none",
    visibility: { status: "open" },
    convergence_target: `scene-${canonLength - 1 - index}`,
  }));
  const nodes: SceneNode[] = [];
  const edges: SceneEdge[] = [];
  const join = (from: string, to: string, type: SceneEdge["type"]) =>
    edges.push({ id: `edge-${edges.length}`, from, to, type });
  const scene = (id: string, place: number, line: number): SceneNode => ({
    id,
    lineTags: [`line-${line}`],
    storyTime: place,
    presentationOrder: { chapter: Math.floor(place / 5), pos: place % 5 },
    role: "normal",
    title: `第 ${place} 场`,
    assetRefs: [`card-${place % 300}`],
  });

  for (let place = 0; place < canonLength; place++) {
    nodes.push(scene(`scene-${place}`, place, branchCount + (place % (lineCount - branchCount))));
    if (place >= 1) join(`scene-${place - 1}`, `scene-${place}`, "CAUSAL");
    if (place >= 7) join(`scene-${place - 7}`, `scene-${place}`, "SUSPENSE");
  }
  for (let branch = 0; branch < branchCount; branch++) {
    // Spreads the forks over the chain: with 920 scenes they lie at 92, 184 and so on up to 736,
    // which leaves room for a branch of 10 to run beside the chain.
    const fork = Math.floor((canonLength * (branch + 1)) / (branchCount + 2));
    for (let step = 0; step < branchLength; step++) {
      const origin = `scene-${fork + 1 + step}`;
      const id = `${origin}__line-${branch}`;
      nodes.push({ ...scene(id, fork + 1 + step, branch), origin_ref: origin });
      join(step === 0 ? `scene-${fork}` : `scene-${fork + step}__line-${branch}`, id, "CAUSAL");
      // Seven steps back in the same branch: step 7 starts from `fork + 1`, the scene of step 0.
      if (step >= 7) join(`scene-${fork + step - 6}__line-${branch}`, id, "SUSPENSE");
    }
  }
  return { nodes, edges, lines, art_overrides: [], version: 0, updatedBy: "agent" };
}
