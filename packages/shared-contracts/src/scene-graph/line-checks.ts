import { forwardNetwork, type ReachedScenes } from "./forward-network";
import { type SceneGraphIssue, sceneTargets } from "./scene-issues";
import {
  type LineTopologyRole,
  lineTopologyRoleSchema,
  type SceneGraph,
  type SceneLine,
  type SceneNode,
} from "./scene-records";

export interface LineValidationProfile {
  /** Every scene of the line has to lead to its convergence target. */
  mainlineReachability: boolean;
  /** The line has to be anchored to a world event or a theme. */
  meshMapping: boolean;
  /** The main-line checks leave the line alone. */
  exempt: boolean;
}

export const LINE_VALIDATION_PROFILE: Readonly<Record<LineTopologyRole, LineValidationProfile>> = {
  converging: { mainlineReachability: true, meshMapping: false, exempt: false },
  "parallel-worldview": { mainlineReachability: false, meshMapping: true, exempt: false },
  offline: { mainlineReachability: false, meshMapping: false, exempt: true },
  "if-branch": { mainlineReachability: false, meshMapping: false, exempt: true },
  side: { mainlineReachability: false, meshMapping: false, exempt: true },
};

/** The checks of a topology role; undefined for a text that is none. */
export function getValidationProfile(role: string): LineValidationProfile | undefined {
  const known = lineTopologyRoleSchema.options.find((option) => option === role);
  return known && LINE_VALIDATION_PROFILE[known];
}

/** The scenes of each line, in the order of the graph. */
export function scenesByLineTag(graph: SceneGraph): Map<string, SceneNode[]> {
  const scenesOf = new Map<string, SceneNode[]>();
  for (const scene of graph.nodes) {
    for (const tag of new Set(scene.lineTags)) {
      const scenes = scenesOf.get(tag);
      if (scenes) scenes.push(scene);
      else scenesOf.set(tag, [scene]);
    }
  }
  return scenesOf;
}

/** Converging lines whose scenes do not all lead to the scene where the line is to converge. */
export function checkReachability(graph: SceneGraph): SceneGraphIssue[] {
  const sceneIds = new Set(graph.nodes.map((scene) => scene.id));
  const scenesOf = scenesByLineTag(graph);
  const backwards = forwardNetwork(graph, "backwards");
  const leadingTo = new Map<string, ReachedScenes>();

  return graph.lines
    .filter((line) => getValidationProfile(line.topology_role)?.mainlineReachability)
    .flatMap((line) => {
      const target = line.convergence_target;
      if (target === undefined) return [missingConvergenceTarget(line)];
      if (!sceneIds.has(target)) return [danglingConvergenceTarget(line, target)];
      const reaching = leadingTo.get(target) ?? backwards.reachableFrom(target);
      leadingTo.set(target, reaching);
      const unreachable = (scenesOf.get(line.id) ?? []).filter((scene) => !reaching.has(scene.id));
      return unreachable.length > 0 ? [unreachableLine(line, unreachable)] : [];
    });
}

/** Parallel-worldview lines that hang on neither a world event nor a theme. */
export function checkMeshMapping(graph: SceneGraph): SceneGraphIssue[] {
  return graph.lines
    .filter((line) => getValidationProfile(line.topology_role)?.meshMapping && !line.worldEventRef && !line.themeRef)
    .map((line) => ({
      code: "missing-mesh-mapping",
      severity: "warning",
      message: `网状线「${line.name}」没有锚定任何世界事件或主题，可能与主线脱节。`,
      targets: [{ kind: "line", id: line.id }],
      suggestion: "为这条线指定 worldEventRef 或 themeRef，或改为 converging 类型。",
    }));
}

function missingConvergenceTarget(line: SceneLine): SceneGraphIssue {
  return {
    code: "missing-convergence-target",
    severity: "warning",
    message: `线「${line.name}」是收束线但没有指定收束锚点，不知道这条线要汇向哪个场景。`,
    targets: [{ kind: "line", id: line.id }],
    suggestion: "为这条线指定 convergence_target（通常是 core-anchor 场景的 id）。",
  };
}

function danglingConvergenceTarget(line: SceneLine, target: string): SceneGraphIssue {
  return {
    code: "dangling-convergence-target",
    severity: "warning",
    message: `线「${line.name}」的收束锚点「${target}」不存在，这条线不知道汇向哪。`,
    targets: [{ kind: "line", id: line.id }],
    suggestion: "把 convergence_target 改成已存在的 core-anchor 场景 id，或补上该锚点场景。",
  };
}

function unreachableLine(line: SceneLine, unreachable: readonly SceneNode[]): SceneGraphIssue {
  return {
    code: "unreachable-line",
    severity: "warning",
    message: `线「${line.name}」有场景接不上收束锚点，这条线可能悬空或断链。`,
    targets: sceneTargets(unreachable.map((scene) => scene.id)),
    suggestion: "补上因果链让它通向锚点，或把这条线改为 offline / side 类型。",
  };
}
