/*
 * Lets an agent read the scene graph and edit it by a list of actions. An edit is checked against
 * ids already taken, then scenes are placed, branches expanded, the actions applied and loose ends
 * cut, all on the stored graph. Reading takes no lock; it can narrow the graph to one episode and
 * its neighbours, and shortens what is too long from the front of the reading order.
 */
import {
  applySceneGraphActions,
  expandForkBranch,
  isSceneInEpisode,
  type SceneGraph,
  type SceneGraphAction,
  type SceneNode,
  sceneGraphActionSchema,
  sceneGraphSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import { type ActionListTool, actionListTool } from "./action-list-tool";
import { placeScenes } from "./place-scenes";
import type { ProjectedFieldNeeds } from "./projected-field";
import { inReadingOrder } from "./reading-order";
import { consultField, type StoredFieldNeeds } from "./stored-field";

const sceneGraphUpdates: ActionListTool<"scene_graph", SceneGraphAction> = {
  toolId: "scene_graph_update",
  field: "scene_graph",
  label: "场景结构",
  editReason: "智能体增量编辑场景结构",
  actionSchema: sceneGraphActionSchema,
  valueSchema: sceneGraphSchema,
  operations: "add_scene/update_scene/remove_scene/add_edge/remove_edge/add_line/update_line/remove_line",
  invalidValue: { name: "结构", hint: "add 边须完整（id/from/to/type），add 线须完整（id/name）。" },
  refuse: refuseTakenIds,
  /** A branch copies what is stored: scenes that the same list adds are no canon yet. */
  apply: (stored, actions, { episode_outlines }) =>
    withoutLooseEnds(
      applySceneGraphActions(
        stored,
        placeScenes(stored, actions, episode_outlines).flatMap((action) =>
          action.op === "fork_branch" ? expandForkBranch(stored, action) : [action],
        ),
      ),
      actions,
    ),
  // Unlike the answer for a proposal, this one hands the whole written graph back in its metadata.
  applied: ({ value }) => ({
    output: `场景结构已生效（${counts(value)}，已写入项目设定）。`,
    metadata: {
      ok: true,
      applied: true,
      data: value,
      sceneCount: value.nodes.length,
      edgeCount: value.edges.length,
      lineCount: value.lines.length,
    },
  }),
  ready: ({ value }) => ({
    output: `场景结构更新已备好：${counts(value)}。请在补丁面板审阅——确认后写入项目设定（审阅时会对暂存的结构跑校验）。`,
  }),
  failureHint: "操作已产出但未落盘（链继续）。",
};

/** The edges of a removed scene go with it, and scenes leave a removed line: the author would find them as faults. */
function withoutLooseEnds(graph: SceneGraph, actions: readonly SceneGraphAction[]): SceneGraph {
  const removed = new Set(
    actions.flatMap((action) => (action.op === "remove_scene" || action.op === "remove_line" ? action.id : [])),
  );
  // What is still in the result was added again by the same list, so its edges and tags stay.
  for (const { id } of [...graph.nodes, ...graph.lines]) removed.delete(id);
  if (removed.size === 0) return graph;
  return {
    ...graph,
    edges: graph.edges.filter(({ from, to }) => !removed.has(from) && !removed.has(to)),
    nodes: graph.nodes.map((scene) =>
      scene.lineTags.some((tag) => removed.has(tag))
        ? { ...scene, lineTags: scene.lineTags.filter((tag) => !removed.has(tag)) }
        : scene,
    ),
  };
}

/** By what a scene, an edge or a line is told from another one. */
const TOLD_BY = { scene: ["title", "summary", "episodeId"], edge: ["from", "to"], line: ["name"] } as const;

/**
 * Models number what they add anew, and of a long structure they know only a part: under an id that is taken, another scene
 * would lose its words, and another edge its place.
 */
function refuseTakenIds({ nodes, edges, lines }: SceneGraph, actions: readonly SceneGraphAction[]): string | undefined {
  const byId = (items: readonly { id: string }[]) =>
    new Map<string, Record<string, unknown>>(items.map((item) => [item.id, item]));
  // One map for each kind, so a scene and an edge may share an id without a clash.
  const known = { scene: byId(nodes), edge: byId(edges), line: byId(lines) };
  const taken: string[] = [];
  const add = (kind: keyof typeof known, item: { id: string } & Record<string, unknown>) => {
    const other = known[kind].get(item.id) ?? {};
    // Two items differ when a field filled in both has different values. Stored title "A" against
    // added "B" is refused; an add without a title is not judged by it. For an unknown id `other`
    // is empty, and nothing differs.
    const isAnother = TOLD_BY[kind].some((field) => other[field] && item[field] && other[field] !== item[field]);
    // An edge is shown by both its ends, a scene or line by the first of its fields that is
    // filled.
    const words = TOLD_BY[kind].map((field) => other[field]).filter(Boolean);
    if (isAnother) taken.push(`"${item.id}"（${kind === "edge" ? words.join(" → ") : words[0]}）`);
    // Remembered so that a later add in the same list is compared with this one too: two new
    // scenes under one new id are caught.
    known[kind].set(item.id, { ...other, ...item });
  };
  // Goes through the list in order, so a remove frees an id for the adds after it, not for those
  // before.
  for (const action of actions) {
    if (action.op === "add_scene") add("scene", action.scene);
    else if (action.op === "add_edge") add("edge", action.edge);
    else if (action.op === "add_line") add("line", action.line);
    else if (action.op === "remove_scene") known.scene.delete(action.id);
    else if (action.op === "remove_edge") known.edge.delete(action.id);
    else if (action.op === "remove_line") known.line.delete(action.id);
  }
  if (taken.length === 0) return undefined;
  return `这些 id 已经有了：${taken.join("、")}。新加的请另选 id，整份重发；要改已有的场和线，用 update_scene、update_line；要改边，先 remove_edge。`;
}

const counts = ({ nodes, edges, lines }: SceneGraph) => `${nodes.length} 场、${edges.length} 边、${lines.length} 线`;

export function createSceneGraphTools(needs: ProjectedFieldNeeds): [toolId: string, handler: ToolHandler][] {
  return [["scene_graph_read", createSceneGraphReader(needs)], actionListTool(needs, sceneGraphUpdates)];
}

function createSceneGraphReader(needs: StoredFieldNeeds): ToolHandler {
  // An empty or malformed episodeId counts as none given, and the whole graph is read instead of
  // the call failing.
  const parametersSchema = z.object({ episodeId: z.string().min(1).optional().catch(undefined) }).catch({});
  return checkedHandler(parametersSchema, async ({ episodeId }, { projectDir }) => {
    const reading = await consultField(needs, projectDir, sceneGraphUpdates);
    const output =
      reading.state === "corrupt"
        ? `场景结构无法读取：${reading.reason}`
        : reading.state === "absent"
          ? "项目尚未建立场景结构（scene_graph 为空）。"
          : writeGraph(episodeId ? aroundEpisode(reading.value, episodeId) : reading.value);
    // A corrupt reading has no document to take outlines from; an absent graph has one, so the
    // episode's outline can follow even the text that there is no graph yet.
    const episodes = reading.state === "corrupt" ? [] : reading.document.episode_outlines;
    const outline = episodes?.find(({ id }) => id === episodeId);
    // The outline is added after the graph has been cut to length, so it does not cost the graph
    // any scenes.
    return {
      title: "scene_graph_read",
      output: outline ? `${output}\n\n这一集的大纲：${JSON.stringify(outline)}` : output,
    };
  });
}

/** The episode's scenes with those that they are tied to. */
function aroundEpisode(graph: SceneGraph, episodeId: string): SceneGraph {
  const own = new Set(graph.nodes.filter((scene) => isSceneInEpisode(scene, episodeId)).map(({ id }) => id));
  // One step from the episode and no further: with s1 in it and edges s1→s2 and s2→s3, the result
  // has s1, s2 and the first edge. s3 stays out.
  const edges = graph.edges.filter(({ from, to }) => own.has(from) || own.has(to));
  const near = new Set([...own, ...edges.flatMap(({ from, to }) => [from, to])]);
  return { ...graph, nodes: graph.nodes.filter(({ id }) => near.has(id)), edges };
}

/** A graph that is too long keeps all its lines, the scenes read last, and whatever leads from or to these. */
function writeGraph(graph: SceneGraph): string {
  const scenes = inReadingOrder(graph.nodes);
  const placeOf = new Map(scenes.map(({ id }, place) => [id, place]));
  /** By edge, the place of the later one of its scenes. */
  const places = graph.edges.map(({ from, to }) => Math.max(placeOf.get(from) ?? -1, placeOf.get(to) ?? -1));
  const write = (kept: readonly SceneNode[]) => {
    // When everything fits, the graph is written as stored, not in reading order.
    if (kept.length === scenes.length) return JSON.stringify(graph, null, 2);
    // Relies on `kept` being the end of `scenes`: with 4 kept of 10, `first` is 6. An edge between
    // places 3 and 7 counts as 7 and stays, though the scene at 3 is gone; one between 3 and 5
    // goes.
    const first = scenes.length - kept.length;
    // An edge with neither scene in the graph has place -1 and drops out as soon as anything is
    // cut.
    const edges = graph.edges.filter((_, at) => (places[at] ?? -1) >= first);
    return JSON.stringify({ ...graph, nodes: kept, edges }, null, 2);
  };
  return latestWithinBounds(scenes, write, "可传 episodeId 只看一集的场景。");
}
