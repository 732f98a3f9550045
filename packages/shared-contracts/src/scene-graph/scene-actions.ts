import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { givenFields } from "../record-rules/given-fields";
import { draftList, type ListDraft } from "../record-rules/list-draft";
import { partialRecord } from "../record-rules/partial-record";
import {
  type SceneGraph,
  type SceneLine,
  type SceneNode,
  sceneEdgeSchema,
  sceneLineSchema,
  sceneNodeWritePartial,
} from "./scene-records";

const edgeWrite = partialRecord(sceneEdgeSchema).extend({ id: nonEmptyText });
const lineWrite = partialRecord(sceneLineSchema).extend({ id: nonEmptyText });

const forkBranchActionSchema = z.object({
  op: z.literal("fork_branch"),
  fork_from_scene_id: nonEmptyText,
  branch_line_id: nonEmptyText,
  branch_line_name: nonEmptyText.optional(),
});
export type ForkBranchAction = z.infer<typeof forkBranchActionSchema>;

export const sceneGraphActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_scene"), scene: sceneNodeWritePartial }),
  z.object({ op: z.literal("update_scene"), scene: sceneNodeWritePartial }),
  z.object({ op: z.literal("remove_scene"), id: nonEmptyText }),
  z.object({ op: z.literal("add_edge"), edge: edgeWrite }),
  z.object({ op: z.literal("remove_edge"), id: nonEmptyText }),
  z.object({ op: z.literal("add_line"), line: lineWrite }),
  z.object({ op: z.literal("update_line"), line: lineWrite }),
  z.object({ op: z.literal("remove_line"), id: nonEmptyText }),
  forkBranchActionSchema,
]);
export type SceneGraphAction = z.infer<typeof sceneGraphActionSchema>;

/** What a new scene starts from; with an id it is complete. */
export const SCENE_DEFAULTS = {
  storyTime: 0,
  presentationOrder: { chapter: 0, pos: 0 },
  role: "normal",
  lineTags: [],
} satisfies Partial<SceneNode>;

/** What a new line starts from; it still needs a name. */
export const LINE_DEFAULTS = {
  topology_role: "converging",
  displacement: "none",
  visibility: { status: "open" },
} satisfies Partial<SceneLine>;

/**
 * Applies the actions in order. Nothing is validated and nothing cascades: the caller parses the result with
 * `sceneGraphSchema`, and removes the edges or tags of what it removes by actions of their own.
 * A "fork_branch" has to be expanded beforehand and changes nothing here.
 */
export function applySceneGraphActions(graph: SceneGraph, actions: readonly SceneGraphAction[]): SceneGraph {
  const nodes = draftList(graph.nodes);
  const edges = draftList(graph.edges);
  const lines = draftList(graph.lines);
  for (const action of actions) {
    switch (action.op) {
      case "add_scene":
        put(nodes, action.scene, newScene());
        break;
      case "update_scene":
        update(nodes, action.scene);
        break;
      case "remove_scene":
        nodes.remove(action.id);
        break;
      case "add_edge":
        put(edges, action.edge, {});
        break;
      case "remove_edge":
        edges.remove(action.id);
        break;
      case "add_line":
        put(lines, action.line, newLine());
        break;
      case "update_line":
        update(lines, action.line);
        break;
      case "remove_line":
        lines.remove(action.id);
        break;
    }
  }
  return { ...graph, nodes: nodes.items(), edges: edges.items(), lines: lines.items() };
}

/** A record of its own each time, so that no two scenes or lines share a list. */
const newScene = () => ({
  ...SCENE_DEFAULTS,
  presentationOrder: { ...SCENE_DEFAULTS.presentationOrder },
  lineTags: [],
});
const newLine = () => ({ ...LINE_DEFAULTS, visibility: { ...LINE_DEFAULTS.visibility } });

type Change<Item> = Partial<Item> & { id: string };

function put<Item extends { id: string }>(draft: ListDraft<Item>, change: Change<Item>, defaults: Partial<Item>) {
  if (draft.find(change.id)) update(draft, change);
  // What still lacks a field is refused when the caller parses the result.
  else draft.append(merge(defaults, change) as Item);
}

function update<Item extends { id: string }>(draft: ListDraft<Item>, change: Change<Item>) {
  const current = draft.find(change.id);
  if (current) draft.replace(merge(current, change));
}

/** Lays `change` over `record`. A field that is spelled out as undefined is cleared: its key goes. */
function merge<Item extends object>(record: Item, change: Partial<Item>): Item {
  return givenFields({ ...record, ...change });
}
