/*
 * Warns about IF branches whose ties to the canon are broken. `checkIfBranches` groups the scenes
 * by line and builds one forward network for the whole graph, then takes each branch in turn:
 * origins first, then the fork that `inferForkPoint` reads from the edges, then what can be
 * reached from that fork. The fork is not stored on the line, so the later checks depend on that
 * inference. The functions at the end only word the issues.
 */
import { FORWARD_EDGE_TYPES } from "./forward-edges";
import { forwardNetwork } from "./forward-network";
import { scenesByLineTag } from "./line-checks";
import { type SceneGraphIssue, sceneTargets } from "./scene-issues";
import type { SceneGraph, SceneLine, SceneNode } from "./scene-records";

/** IF branches that have lost their origins, have no clear fork, or hold scenes that the fork does not lead to. */
export function checkIfBranches(graph: SceneGraph): SceneGraphIssue[] {
  const branches = graph.lines.filter((line) => line.topology_role === "if-branch");
  if (branches.length === 0) return [];
  const scenesById = new Map(graph.nodes.map((scene) => [scene.id, scene]));
  const scenesOf = scenesByLineTag(graph);
  const network = forwardNetwork(graph);

  return branches.flatMap((line) => {
    const scenes = scenesOf.get(line.id);
    // A branch without scenes gives no issue at all, not even a missing fork.
    if (!scenes) return [];
    // A scene without `origin_ref` was not copied from anything, so it has no origin to lose.
    const issues = scenes.flatMap((scene) =>
      scene.origin_ref !== undefined && !scenesById.has(scene.origin_ref)
        ? [danglingOrigin(line, scene, scene.origin_ref)]
        : [],
    );
    const fork = inferForkPoint(graph, new Set(scenes.map((scene) => scene.id)), scenesById);
    // Reachability is measured from the fork, so without one only the origin issues can be added.
    if (!fork) return [...issues, missingForkPoint(line)];
    if (fork.role !== "fork-point") issues.push(unmarkedForkPoint(line, fork));
    // No filter is passed, so the path to a branch scene may run through scenes of other lines.
    const reached = network.reachableFrom(fork.id);
    const orphans = scenes.filter((scene) => !reached.has(scene.id));
    if (orphans.length > 0) issues.push(orphanedScenes(line, orphans));
    return issues;
  });
}

/** The canon scene from which the first edge leads into the branch, or undefined where none does. */
export function inferForkPoint(
  graph: SceneGraph,
  branchSceneIds: ReadonlySet<string>,
  scenesById: ReadonlyMap<string, SceneNode> = new Map(graph.nodes.map((scene) => [scene.id, scene])),
): SceneNode | undefined {
  // The order of `graph.edges` decides: if two canon scenes lead into the branch, the one with the
  // earlier edge is the fork.
  for (const edge of graph.edges) {
    if (!FORWARD_EDGE_TYPES.has(edge.type) || !branchSceneIds.has(edge.to)) continue;
    const source = scenesById.get(edge.from);
    // A source with an `origin_ref` is itself a copy, so its edge runs inside the branch. With
    // `A__if` to `C__if` listed before F to `A__if`, the first edge is skipped and F is returned.
    if (source && source.origin_ref === undefined) return source;
  }
  return undefined;
}

function danglingOrigin(line: SceneLine, scene: SceneNode, origin: string): SceneGraphIssue {
  return {
    code: "if-branch-dangling-origin",
    severity: "warning",
    message: `IF 分支「${line.name}」的场景「${scene.id}」指向了已被删除的主线场景（${origin}），追溯不上它的分叉来源。`,
    targets: sceneTargets([scene.id]),
    suggestion: "补回被删的主线场景，或把这个分支场景的 origin_ref 清掉让它独立。",
  };
}

/**
 * There is no scene to point at here, so the issue targets the line.
 */
function missingForkPoint(line: SceneLine): SceneGraphIssue {
  return {
    code: "if-branch-missing-fork-point",
    severity: "warning",
    message: `IF 分支「${line.name}」没有明确的分叉起点，看不出它是从主线的哪个抉择点分出来的。`,
    targets: [{ kind: "line", id: line.id }],
    suggestion: "从主线某个抉择场景连一条因果边到这条分支的第一场。",
  };
}

function unmarkedForkPoint(line: SceneLine, fork: SceneNode): SceneGraphIssue {
  return {
    code: "if-branch-fork-point-role",
    severity: "warning",
    message: `IF 分支「${line.name}」的分叉起点（场景「${fork.id}」）没标成分叉点角色，分叉关系不够清晰。`,
    targets: sceneTargets([fork.id]),
    suggestion: `把场景「${fork.id}」的角色标为 fork-point。`,
  };
}

/**
 * One issue covers all the orphans of a branch, whereas each lost origin gets its own.
 */
function orphanedScenes(line: SceneLine, orphans: readonly SceneNode[]): SceneGraphIssue {
  return {
    code: "if-branch-orphan",
    severity: "warning",
    message: `IF 分支「${line.name}」有场够不到分叉点，像悬在半空，接不上这条分支的因果。`,
    targets: sceneTargets(orphans.map((scene) => scene.id)),
    suggestion: "补上因果链让它从分叉点连下来，或把它拆成单独的线。",
  };
}
