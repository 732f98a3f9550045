/*
 * Runs a fixed list of structural checks over a scene graph and gathers their findings.
 * `sceneGraphFindings` walks `CHECKS` lazily and applies the author's exemptions to each batch
 * before yielding it; `validateSceneGraph` drains that generator into one flat list. The finders
 * here return plain facts, which small builders turn into issues with Chinese text.
 */
import { groupByKey } from "../record-rules/keyed-list";
import { detectCausalCycle } from "./causal-cycles";
import { checkIfBranches } from "./if-branch-checks";
import { checkMeshMapping, checkReachability } from "./line-checks";
import { type DanglingLineTags, findDanglingLineTags } from "./line-tags";
import { applyArtOverrides, type SceneGraphIssue, sceneTargets } from "./scene-issues";
import type { SceneGraph, SceneNode } from "./scene-records";

/**
 * The order here is the order in which issues come out. Scenes sharing an id are grouped so that
 * an isolated one is reported once, under its first record.
 */
const CHECKS: readonly ((graph: SceneGraph) => SceneGraphIssue[])[] = [
  detectCausalCycle,
  checkReachability,
  checkMeshMapping,
  checkIfBranches,
  (graph) => findDanglingLineTags(graph).map(danglingLineTag),
  (graph) => findDanglingEdgeEndpoints(graph).map(danglingEdgeEndpoint),
  (graph) =>
    [...groupByKey(findIsolatedNodes(graph), (scene) => scene.id).values()].map(([scene]) => isolatedNode(scene)),
];

/** Everything that is structurally wrong with a story. The same graph gives the same issues in the same order. */
export const validateSceneGraph = (graph: SceneGraph): SceneGraphIssue[] => [...sceneGraphFindings(graph)].flat();

/** The same, check by check, for whoever has something else to do in between. */
export function* sceneGraphFindings(graph: SceneGraph): Generator<SceneGraphIssue[], void> {
  for (const check of CHECKS) yield applyArtOverrides(check(graph), graph.art_overrides);
}

export interface DanglingEdge {
  /** The edge's id. */
  edge: string;
  /** The endpoints that name no scene. */
  missing: string[];
}

export function findDanglingEdgeEndpoints(graph: SceneGraph): DanglingEdge[] {
  const sceneIds = new Set(graph.nodes.map((scene) => scene.id));
  // An edge from N to M with neither scene present gives one entry with both ids in `missing`, not
  // two entries.
  return graph.edges
    .map(({ id, from, to }) => ({ edge: id, missing: [from, to].filter((end) => !sceneIds.has(end)) }))
    .filter(({ missing }) => missing.length > 0);
}

/** The scenes that no edge touches. */
export function findIsolatedNodes(graph: SceneGraph): SceneNode[] {
  // Endpoints count even if they name no scene: an edge from A to a missing M still keeps A from
  // being isolated.
  const touched = new Set<string>();
  for (const { from, to } of graph.edges) touched.add(from).add(to);
  return graph.nodes.filter((scene) => !touched.has(scene.id));
}

function danglingLineTag({ node, danglingTags }: DanglingLineTags): SceneGraphIssue {
  return {
    code: "dangling-line-tag",
    severity: "warning",
    message: `场景「${node}」标记了不存在的叙事线（${danglingTags.join(", ")}）。`,
    targets: sceneTargets([node]),
    suggestion: "检查 lineTags 拼写，或先创建对应的叙事线。",
  };
}

function danglingEdgeEndpoint({ edge, missing }: DanglingEdge): SceneGraphIssue {
  // The target is the edge, since the missing scenes are not there to point to; a scoped exemption
  // therefore has to list the edge's id.
  return {
    code: "dangling-edge-endpoint",
    severity: "warning",
    message: `场景连线「${edge}」指向了不存在的场景（${missing.join(", ")}），这条因果链是断的。`,
    targets: [{ kind: "edge", id: edge }],
    suggestion: "补上缺失的场景节点，或删掉这条悬空边。",
  };
}

function isolatedNode(scene: SceneNode): SceneGraphIssue {
  return {
    code: "isolated-node",
    severity: "info",
    message: `场景「${scene.title ?? scene.id}」没有任何连边，孤立地悬在结构之外（草稿期合法）。`,
    targets: sceneTargets([scene.id]),
    suggestion: "若它该推动剧情，从相邻场景连一条因果边过来；若只是草稿占位，可忽略。",
  };
}
