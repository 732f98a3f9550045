import { forwardEdges } from "./forward-edges";
import { forwardNetwork } from "./forward-network";
import type { ForkBranchAction, SceneGraphAction } from "./scene-actions";
import type { SceneEdge, SceneGraph, SceneNode, SceneNodeWrite } from "./scene-records";

/**
 * The actions that split an IF branch off the canon: the branch line, a copy of every canon scene after the fork, the
 * edges among the copies, and edges from the fork to those copies that nothing else leads to. Ids follow from the ids
 * copied, so that forking again resets the copies instead of adding new ones.
 */
export function expandForkBranch(graph: SceneGraph, action: ForkBranchAction): SceneGraphAction[] {
  const { fork_from_scene_id: forkId, branch_line_id: branchId, branch_line_name: branchName = branchId } = action;
  const copyOf = (id: string) => `${id}__${branchId}`;
  const actions: SceneGraphAction[] = [];

  const line = graph.lines.find((candidate) => candidate.id === branchId);
  if (!line || line.topology_role === "if-branch") {
    actions.push({ op: "add_line", line: { id: branchId, name: branchName, topology_role: "if-branch" } });
  }

  const downstream = computeCanonDownstream(graph, forkId);
  const scenesById = new Map(graph.nodes.map((scene) => [scene.id, scene]));
  for (const id of downstream) {
    const scene = scenesById.get(id);
    if (!scene) continue;
    const copy = branchCopy(scene, copyOf(id), branchId);
    // Without a name the author would read its id. Later it may have one of its own.
    if (scene.title && !scenesById.has(copy.id)) copy.title = `${scene.title} · ${line?.name ?? branchName}`;
    actions.push({ op: "add_scene", scene: copy });
  }

  const ledToInsideBranch = new Set<string>();
  const typeFromFork = new Map<string, SceneEdge["type"]>();
  for (const { id, from, to, type } of forwardEdges(graph)) {
    if (downstream.has(from) && downstream.has(to)) {
      actions.push({ op: "add_edge", edge: { id: copyOf(id), from: copyOf(from), to: copyOf(to), type } });
      ledToInsideBranch.add(to);
    } else if (from === forkId && !typeFromFork.has(to)) {
      typeFromFork.set(to, type);
    }
  }
  for (const id of downstream) {
    if (ledToInsideBranch.has(id)) continue;
    const type = typeFromFork.get(id) ?? "CAUSAL";
    actions.push({ op: "add_edge", edge: { id: `fork__${copyOf(id)}`, from: forkId, to: copyOf(id), type } });
  }
  return actions;
}

/** The main-line scenes that follow from the fork, nearest first. The walk never passes through another line. */
export function computeCanonDownstream(graph: SceneGraph, forkSceneId: string): Set<string> {
  const scenesById = new Map(graph.nodes.map((scene) => [scene.id, scene]));
  const fork = scenesById.get(forkSceneId);
  if (!fork) return new Set();
  const mainLine =
    graph.lines.find((line) => line.is_main_thread) ?? graph.lines.find((line) => fork.lineTags.includes(line.id));
  const mainTags = mainLine ? [mainLine.id] : fork.lineTags;

  const isOnMainLine = (id: string) => mainTags.some((tag) => scenesById.get(id)?.lineTags.includes(tag));
  const reached = forwardNetwork(graph).reachableFrom(forkSceneId, isOnMainLine);
  return new Set(reached.ids().slice(1));
}

/** Fields that the canon scene lacks are named without a value, so that forking again clears them on the copy. */
function branchCopy(scene: SceneNode, id: string, branchLineId: string): SceneNodeWrite {
  return {
    id,
    origin_ref: scene.id,
    lineTags: [branchLineId],
    storyTime: scene.storyTime,
    storyTimeLabel: scene.storyTimeLabel,
    presentationOrder: { ...scene.presentationOrder },
    presentationSpans: scene.presentationSpans?.map((span) => ({ ...span })),
    role: "normal",
    actRef: scene.actRef,
    episodeId: scene.episodeId,
    outcomeType: scene.outcomeType,
    pacingRole: scene.pacingRole,
  };
}
