import {
  adjacencyOver,
  compareCodeUnits,
  type EpisodeOutline,
  forwardEdges,
  type SceneGraph,
  type SceneNode,
  type SceneNodeRole,
  withoutBranches,
} from "@tessary/shared-contracts";
import { inChapterOrder } from "./scene-chapters";

/** A scene in one of these roles closes a batch. */
export const ANCHOR_ROLES: ReadonlySet<SceneNodeRole> = new Set(["core-anchor", "secondary-anchor", "fork-point"]);

/** Which stretch of the story: scenes by name, else a line, else the whole book up to an anchor. */
export interface BatchSelection {
  lineTag?: string;
  targetAnchorSceneId?: string;
  sceneIds?: readonly string[];
}

export type ScenePlanRefusal =
  | "scene-not-found"
  | "line-not-found"
  | "no-selector"
  | "empty-selection"
  | "anchor-not-in-selection"
  | "no-anchor";

export type ScenePlan =
  | { ok: true; orderedSceneIds: string[]; targetAnchorSceneId: string; lineTag?: string }
  /** `detail` is for the leader. */
  | { ok: false; reason: ScenePlanRefusal; detail: string };

/** The scenes of a batch in the order in which they are written, up to and including its anchor. */
export function resolveBatchScenePlan({
  sceneGraph,
  episodeOutlines,
  lineTag,
  targetAnchorSceneId,
  sceneIds = [],
}: BatchSelection & { sceneGraph: SceneGraph; episodeOutlines?: readonly EpisodeOutline[] }): ScenePlan {
  const line = sceneIds.length === 0 && lineTag ? lineTag : undefined;
  const selected = select(sceneGraph, { lineTag: line, targetAnchorSceneId, sceneIds });
  if ("ok" in selected) return selected;
  if (selected.size === 0) return refuse("empty-selection", line ? `线「${line}」上没有场` : "选定范围为空");

  const ordered = inWritingOrder(sceneGraph, selected, episodeOutlines);
  const anchor = targetAnchorSceneId || firstAnchor(sceneGraph, ordered);
  if (!anchor) {
    const where = line ? `线「${line}」上` : "所选场里";
    const detail = `${where}没有 typed 锚点（core-anchor / secondary-anchor / fork-point），无法确定批量边界——请作者指一个收束点（可用 targetAnchorSceneId 传任意场）`;
    return refuse("no-anchor", detail);
  }
  if (!selected.has(anchor)) {
    const detail = `目标锚点「${anchor}」不在选定范围内${line ? `（线「${line}」）` : ""}`;
    return refuse("anchor-not-in-selection", detail);
  }
  return {
    ok: true,
    orderedSceneIds: ordered.slice(0, ordered.indexOf(anchor) + 1),
    targetAnchorSceneId: anchor,
    ...(line && { lineTag: line }),
  };
}

const refuse = (reason: ScenePlanRefusal, detail: string): ScenePlan & { ok: false } => ({ ok: false, reason, detail });

function select(
  { nodes, lines }: SceneGraph,
  { lineTag, targetAnchorSceneId, sceneIds = [] }: BatchSelection,
): Set<string> | (ScenePlan & { ok: false }) {
  const known = new Set(nodes.map(({ id }) => id));
  if (sceneIds.length > 0) {
    const missing = sceneIds.filter((id) => !known.has(id));
    if (missing.length === 0) return new Set(sceneIds);
    return refuse("scene-not-found", `scene_graph 中不存在这些场：${missing.join(", ")}`);
  }
  if (lineTag) {
    if (lines.some(({ id }) => id === lineTag)) return new Set(scenesOnLine(nodes, lineTag));
    return refuse("line-not-found", `scene_graph 中不存在线「${lineTag}」（检查 lineTag 拼写，或先建线）`);
  }
  if (targetAnchorSceneId) {
    const book = new Set(withoutBranches({ nodes, lines }).map(({ id }) => id));
    return book.has(targetAnchorSceneId) ? book : known;
  }
  return refuse("no-selector", "start_batch 需要 lineTag / targetAnchorSceneId / sceneIds 至少一个");
}

const scenesOnLine = (nodes: readonly SceneNode[], lineTag: string): string[] =>
  nodes.filter(({ lineTags }) => lineTags.includes(lineTag)).map(({ id }) => id);

function firstAnchor({ nodes }: SceneGraph, ordered: readonly string[]): string | undefined {
  const anchors = new Set(nodes.filter(({ role }) => ANCHOR_ROLES.has(role)).map(({ id }) => id));
  return ordered.find((id) => anchors.has(id));
}

/** Chapter by chapter, and within one causes before their effects. */
export function inWritingOrder(
  graph: SceneGraph,
  selected: ReadonlySet<string>,
  episodeOutlines: readonly EpisodeOutline[] = [],
): string[] {
  return inChapterOrder(graph, topoSortSelected(graph, selected), episodeOutlines);
}

/**
 * Causes before their effects. Among scenes that are free to come next, the earliest in story time does. Where scenes
 * cause each other in a circle, all that is left follows in that order alone.
 */
export function topoSortSelected(graph: SceneGraph, selected: ReadonlySet<string>): string[] {
  const byTime = sortByTime(graph.nodes, selected);
  const placeOf = new Map(byTime.map((id, place) => [id, place]));
  const edges = forwardEdges(graph).filter(({ from, to }) => selected.has(from) && selected.has(to));
  const effects = adjacencyOver(selected, edges);
  const causesLeft = new Map<string, number>();
  for (const { to } of edges) causesLeft.set(to, (causesLeft.get(to) ?? 0) + 1);

  // Places in `byTime`, the latest first, so that the next scene is taken off the end.
  const free = [...byTime.keys()].filter((place) => !causesLeft.get(byTime[place] ?? "")).reverse();
  const ordered = new Set<string>();
  for (let place = free.pop(); place !== undefined; place = free.pop()) {
    const id = byTime[place] ?? "";
    ordered.add(id);
    for (const effect of effects.get(id) ?? []) {
      const left = (causesLeft.get(effect) ?? 0) - 1;
      causesLeft.set(effect, left);
      if (left === 0) insertDescending(free, placeOf.get(effect) ?? 0);
    }
  }
  return [...ordered, ...byTime.filter((id) => !ordered.has(id))];
}

/** Scenes without a node come last. */
function sortByTime(nodes: readonly SceneNode[], selected: ReadonlySet<string>): string[] {
  const scenes = new Map(nodes.map((scene) => [scene.id, scene]));
  return [...selected]
    .map((id) => {
      const { storyTime = Number.MAX_VALUE, presentationOrder } = scenes.get(id) ?? {};
      return { id, storyTime, chapter: presentationOrder?.chapter ?? 0, pos: presentationOrder?.pos ?? 0 };
    })
    .sort(
      (one, other) =>
        one.storyTime - other.storyTime ||
        one.chapter - other.chapter ||
        one.pos - other.pos ||
        compareCodeUnits(one.id, other.id),
    )
    .map(({ id }) => id);
}

function insertDescending(places: number[], place: number): void {
  let from = 0;
  let to = places.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((places[middle] ?? 0) > place) from = middle + 1;
    else to = middle;
  }
  places.splice(from, 0, place);
}
