import { applySceneGraphActions, type SceneNode } from "@tessary/shared-contracts";
import { useState } from "react";
import { useLatestFlush } from "../../store/use-latest-flush";
import { editSceneGraph } from "../scene-graph-edit";

type TextField = "title" | "summary";
type SceneTexts = Partial<Record<TextField, string>>;

/**
 * Title and summary, written in a pause of the typing. A text that the author has not touched shows what is stored, and is
 * never written back: the agent may be filling in the summary while the title is typed.
 */
export function useSceneTexts(scene: SceneNode) {
  const [typed, setTyped] = useState<SceneTexts>({});
  const [unwritten, setUnwritten] = useState<SceneTexts>({});
  const flush = useLatestFlush<SceneTexts>((texts) => {
    setUnwritten({});
    writeSceneTexts(scene.id, texts);
  });
  return {
    textOf(field: TextField): string {
      const stored = scene[field] ?? "";
      const text = typed[field];
      // After the write it still stands as it was typed, blanks included, until somebody changes the stored one.
      const isShown = text !== undefined && (unwritten[field] !== undefined || (storedForm(text) ?? "") === stored);
      return isShown ? text : stored;
    },
    type(field: TextField, text: string) {
      setTyped({ ...typed, [field]: text });
      const texts = { ...unwritten, [field]: text };
      setUnwritten(texts);
      flush.hold(texts);
    },
  };
}

/** As it is typed; blanks alone are no text. */
const storedForm = (text: string): string | undefined => (text.trim() === "" ? undefined : text);

/** Into the graph as it is by now. A scene that has gone takes its texts along. */
export function writeSceneTexts(id: string, texts: SceneTexts): void {
  editSceneGraph((graph) => {
    const scene = graph.nodes.find((node) => node.id === id);
    const fields = (Object.keys(texts) as TextField[]).map((field) => [field, storedForm(texts[field] ?? "")] as const);
    const isChanged = fields.some(([field, text]) => (text ?? "") !== (scene?.[field] ?? ""));
    if (!scene || !isChanged) return graph;
    return applySceneGraphActions(graph, [{ op: "update_scene", scene: { id, ...Object.fromEntries(fields) } }]);
  });
}
