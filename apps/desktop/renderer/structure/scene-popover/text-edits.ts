import { applySceneGraphActions, type SceneNode } from "@tessary/shared-contracts";
import { type Texts, useTypedTexts } from "../../store/creative-fields/use-typed-texts";
import { editSceneGraph } from "../scene-graph-edit";

type SceneTexts = Texts<"title" | "summary">;

export const useSceneTexts = ({ id, title, summary }: SceneNode) =>
  useTypedTexts({
    field: "scene_graph",
    stored: { title, summary },
    write: (texts) => (writeSceneTexts(id, texts) ? {} : texts),
  });

/** As it is typed; blanks alone are no text. */
const storedForm = (text: string): string | undefined => (text.trim() === "" ? undefined : text);

/** Into the graph as it is by now. A scene that has gone takes its texts along. False when the graph is locked. */
function writeSceneTexts(id: string, texts: SceneTexts): boolean {
  return editSceneGraph((graph) => {
    const scene = graph.nodes.find((node) => node.id === id);
    const fields = (Object.keys(texts) as (keyof SceneTexts)[]).map(
      (field) => [field, storedForm(texts[field] ?? "")] as const,
    );
    const isChanged = fields.some(([field, text]) => (text ?? "") !== (scene?.[field] ?? ""));
    if (!scene || !isChanged) return graph;
    return applySceneGraphActions(graph, [{ op: "update_scene", scene: { id, ...Object.fromEntries(fields) } }]);
  });
}
