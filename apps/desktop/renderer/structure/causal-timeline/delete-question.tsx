/*
 * Asks for confirmation before a scene or a line is deleted, and says how much is tied to it. The
 * text comes from the graph of the current render, while the deletion reads the editable graph
 * again when the author confirms. Afterwards the store lets go of the deleted id wherever it was
 * selected, focused or being edited.
 */
import type { SceneGraph } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { DeleteConfirmDialog } from "../../shell/dialogs/delete-confirm-dialog";
import {
  buildRemoveLineActions,
  buildRemoveSceneActions,
  countScenesOnLine,
  edgesTouchingNode,
} from "../../store/scene-graph/scene-edits";
import { useAppStore } from "../../store/use-app-store";
import { applyActions, readEditableGraph } from "../scene-graph-edit";
import { useSceneGraph } from "../stored-structure";

export type DeleteTarget = { kind: "scene" | "line"; id: string };

interface DeleteQuestionProps {
  target: DeleteTarget | undefined;
  onClose: () => void;
}

/** Asks before a scene or a line goes. */
export function DeleteQuestion({ target, onClose }: DeleteQuestionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const graph = useSceneGraph();
  // The dialog is rendered without a target too, only closed; its title then falls back to that of
  // a scene and its description is empty.
  return (
    <DeleteConfirmDialog
      open={target !== undefined}
      title={t(target?.kind === "line" ? "structure.ctx.deleteLineTitle" : "structure.ctx.deleteSceneTitle")}
      description={graph && target ? lossOf(graph, target, t) : ""}
      confirmLabel={t("structure.ctx.deleteConfirm")}
      cancelLabel={t("structure.ctx.deleteCancel")}
      onConfirm={() => {
        if (target) remove(target);
        onClose();
      }}
      onCancel={onClose}
    />
  );
}

function lossOf(graph: SceneGraph, { kind, id }: DeleteTarget, t: Lookup): string {
  if (kind === "scene") {
    // A scene with three edges is announced with n = 3; one without edges gets the plain sentence
    // instead of a zero.
    const n = edgesTouchingNode(graph, id).length;
    return n > 0 ? t("structure.ctx.deleteSceneConfirm", { n }) : t("structure.ctx.deleteSceneConfirmPlain");
  }
  const m = countScenesOnLine(graph, id);
  return m > 0 ? t("structure.ctx.deleteLineConfirm", { m }) : t("structure.ctx.deleteLineConfirmPlain");
}

/** A line goes without its scenes. */
function remove({ kind, id }: DeleteTarget) {
  const graph = readEditableGraph();
  if (!graph) return;
  // Taken before the actions run, so the ids below are compared as they stood at the confirmation.
  // An id that points elsewhere is left alone.
  const state = useAppStore.getState();
  if (kind === "scene") {
    applyActions(buildRemoveSceneActions(graph, id));
    if (state.selectedNodeId === id) state.setSelectedNodeId(null);
  } else {
    applyActions(buildRemoveLineActions(graph, id));
    if (state.focusedLineId === id) state.setFocusedLineId(null);
    if (state.editingLineId === id) state.setEditingLineId(null);
  }
}
