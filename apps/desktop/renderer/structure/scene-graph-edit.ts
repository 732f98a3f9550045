import { applySceneGraphActions, type SceneGraph, type SceneGraphAction } from "@tessary/shared-contracts";
import { isSceneGraphLike } from "../store/creative-fields/added-scenes";
import { useAppStore } from "../store/use-app-store";

/** What can be drawn and edited; a stored value of another shape is neither shown nor written over. */
export const sceneGraphOf = (value: unknown): SceneGraph | undefined =>
  // The rest of the record (overrides, version) is only passed on.
  isSceneGraphLike(value) ? (value as SceneGraph) : undefined;

/** The graph as it is stored now, which may be newer than the one that is drawn. */
export const readEditableGraph = (): SceneGraph | undefined =>
  sceneGraphOf(useAppStore.getState().creativeFields.scene_graph);

export function readEpisodes(): unknown[] | undefined {
  const episodes = useAppStore.getState().creativeFields.episode_outlines;
  return Array.isArray(episodes) ? episodes : undefined;
}

/**
 * Writes what `edit` makes of the stored graph: one gesture, one step of undo. An edit that gives back the graph it was
 * given, or nothing, writes nothing. False when the graph refuses the change, as a locked one does. `gesture` is for one
 * that writes another field, too.
 */
export function editSceneGraph(edit: (graph: SceneGraph) => SceneGraph | undefined, gesture?: object): boolean {
  const graph = readEditableGraph();
  const edited = graph && edit(graph);
  return !edited || edited === graph || useAppStore.getState().updateField("scene_graph", edited, gesture);
}

/** The way in which every list of scene-graph actions of the page is written. */
export function applyActions(actions: readonly SceneGraphAction[], gesture?: object): void {
  if (actions.length > 0) editSceneGraph((graph) => applySceneGraphActions(graph, actions), gesture);
}
