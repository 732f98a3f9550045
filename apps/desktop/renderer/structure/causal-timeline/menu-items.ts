/*
 * Builds the entries of the context menus for a scene and for a story line, as plain data for the
 * caller to draw. Both builders look their subject up in the graph they are given and return an
 * empty list when it is gone, which the caller takes as a sign to close the menu. What a pick
 * needs no answer for is done at once, through applyActions, the app store or the clipboard.
 * Deleting, and hiding a line, are handed back to the caller through callbacks.
 */
import type { LineDisplacement, LineTopologyRole, SceneGraph, SceneNodeRole } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import { countScenesOnLine, edgesTouchingNode } from "../../store/scene-graph/scene-edits";
import { useAppStore } from "../../store/use-app-store";
import type { TimelineMenuItem } from "../context-menu";
import { applyActions } from "../scene-graph-edit";
import { LINE_DISPLACEMENTS, LINE_TOPOLOGY_ROLES, ROLE_LABEL_KEYS, SCENE_ROLES } from "../vocabularies";

// Choosing what is chosen already writes nothing, so that it leaves no step of undo.

export function sceneMenuItems(graph: SceneGraph, nodeId: string, t: Lookup, askToDelete: () => void) {
  const scene = graph.nodes.find(({ id }) => id === nodeId);
  if (!scene) return [];
  // Counted when the menu is built, for the hint beside the delete entry; a scene without edges
  // gets no hint.
  const edgeCount = edgesTouchingNode(graph, nodeId).length;
  const setRole = (role: SceneNodeRole) => {
    if (role !== scene.role) applyActions([{ op: "update_scene", scene: { id: nodeId, role } }]);
  };
  return [
    action("rename", t("structure.ctx.rename"), () => editTitle(nodeId)),
    separator("sep-role"),
    ...SCENE_ROLES.map((role) =>
      action(`role-${role}`, t("structure.ctx.setRole", { role: t(ROLE_LABEL_KEYS[role]) }), () => setRole(role)),
    ),
    separator("sep-utils"),
    action("copy-id", t("structure.ctx.copyId"), () => copyNodeId(nodeId)),
    {
      ...action("delete", t("structure.ctx.deleteScene"), askToDelete),
      hint: edgeCount > 0 ? t("structure.ctx.deleteSceneHint", { n: edgeCount }) : undefined,
      danger: true,
    },
  ];
}

export function lineMenuItems(
  graph: SceneGraph,
  lineId: string,
  t: Lookup,
  askForTarget: () => void,
  askToDelete: () => void,
) {
  const line = graph.lines.find(({ id }) => id === lineId);
  if (!line) return [];
  const sceneCount = countScenesOnLine(graph, lineId);
  const setTopology = (role: LineTopologyRole) => {
    if (role !== line.topology_role) applyActions([{ op: "update_line", line: { id: lineId, topology_role: role } }]);
  };
  const setDisplacement = (displacement: LineDisplacement) => {
    // A line without a stored displacement counts as "none", so picking "none" for it writes
    // nothing, while any other value is stored.
    if (displacement !== (line.displacement ?? "none")) {
      applyActions([{ op: "update_line", line: { id: lineId, displacement } }]);
    }
  };
  // Opening needs no further answer and is written at once, whereas hiding first asks for a target
  // through askForTarget.
  const show = () => applyActions([{ op: "update_line", line: { id: lineId, visibility: { status: "open" } } }]);
  return [
    action("rename", t("structure.ctx.renameLine"), () => useAppStore.getState().setEditingLineId(lineId)),
    separator("sep-topo"),
    ...LINE_TOPOLOGY_ROLES.map((role) => {
      const label = t("structure.ctx.setTopology", { role: t(`structure.lineTopology.${role}`) });
      return action(`topology-${role}`, label, () => setTopology(role));
    }),
    separator("sep-disp"),
    ...LINE_DISPLACEMENTS.map((displacement) => {
      const label = t("structure.ctx.setDisplacement", { d: t(`structure.lineDisplacement.${displacement}`) });
      return action(`disp-${displacement}`, label, () => setDisplacement(displacement));
    }),
    separator("sep-vis"),
    action("vis-open", t("structure.ctx.setVisibilityOpen"), show),
    action("vis-hidden", t("structure.ctx.setVisibilityHidden"), askForTarget),
    separator("sep-del"),
    {
      ...action("delete", t("structure.ctx.deleteLine"), askToDelete),
      hint: sceneCount > 0 ? t("structure.ctx.deleteLineHint", { m: sceneCount }) : undefined,
      danger: true,
    },
  ];
}

/**
 * The narrowed kind lets the delete entries spread the result and still add hint and danger to it,
 * as to an action and not to just any item of the union.
 */
const action = (key: string, label: string, onPick: () => void): TimelineMenuItem & { kind: "action" } => ({
  kind: "action",
  key,
  label,
  onPick,
});
const separator = (key: string): TimelineMenuItem => ({ kind: "separator", key });

function editTitle(nodeId: string) {
  const { setSelectedNodeId, setDrawerTitleFocus } = useAppStore.getState();
  // The wish for focus is stored before the selection changes, so that a subscriber told of the
  // new selection finds it already set.
  setDrawerTitleFocus(true);
  setSelectedNodeId(nodeId);
}

function copyNodeId(nodeId: string) {
  // Where there is no clipboard, the optional chain skips the whole expression, the catch
  // included. A write that is refused ends in a warning and not in an unhandled rejection.
  navigator.clipboard?.writeText(nodeId).catch((error: unknown) => {
    console.warn("[structure] the id could not be copied:", error);
  });
}
