/*
 * Adds a story line to the scene graph and renames one in place. Both write through applyActions,
 * while editingLineId in the app store tells which line's name is open for typing: adding a line
 * sets it, and committing or cancelling a rename clears it.
 */
import { mentionedIds } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import { buildAddLineAction } from "../../store/scene-graph/scene-edits";
import { useAppStore } from "../../store/use-app-store";
import { applyActions, readEditableGraph } from "../scene-graph-edit";

/** The new line comes with its name ready to be typed. */
export function addLine(): void {
  const graph = readEditableGraph();
  if (!graph) return;
  const { creativeFields, resolvedLocale, setEditingLineId } = useAppStore.getState();
  const name = translate(resolvedLocale, "structure.line.defaultName");
  // Ids still mentioned in the creative fields are passed along and avoided: with L-4 mentioned
  // somewhere, the new line becomes L-5.
  const action = buildAddLineAction(graph, name, mentionedIds("L", creativeFields));
  applyActions([action]);
  if (action.op === "add_line") setEditingLineId(action.line.id);
}

export function commitLineRename(lineId: string, text: string): void {
  // Editing ends first, whatever becomes of the text: an empty or unchanged name, or a line that
  // is gone, writes nothing.
  cancelLineRename();
  const name = text.trim();
  const line = readEditableGraph()?.lines.find(({ id }) => id === lineId);
  if (line && name && name !== line.name) applyActions([{ op: "update_line", line: { id: lineId, name } }]);
}

export const cancelLineRename = (): void => useAppStore.getState().setEditingLineId(null);
