/*
 * Gives each scene that a proposal adds a place in the story, copied from a scene it is tied to.
 * One map of known places serves the whole batch, so proposals are handled in order and a scene
 * placed early can anchor a later one. The proposals passed in are not changed; copies are
 * returned.
 */
import type {
  AtomicEditOp,
  AtomicEditProposal,
  SceneGraph,
  SceneNode,
  SceneNodeWrite,
} from "@tessary/shared-contracts";

type Place = Pick<SceneNode, "id" | "storyTime" | "presentationOrder" | "lineTags">;

/**
 * Puts the new scenes beside those that they hang on. The director knows neither story times nor reading order, and a scene
 * without them would stand at the very beginning of the story.
 */
export function placeNewScenes(
  proposals: readonly AtomicEditProposal[],
  sceneGraph: SceneGraph,
  { episodeId, sceneIds }: { episodeId: string; sceneIds: ReadonlySet<string> },
): AtomicEditProposal[] {
  const places = new Map<string, Place>(sceneGraph.nodes.map((scene) => [scene.id, scene]));
  const place = (scene: SceneNodeWrite, anchors: readonly string[]): SceneNodeWrite => {
    // An id that already has a place, in the graph or from an earlier proposal, is left untouched.
    if (places.has(scene.id)) return scene;
    // A scene of this chapter wins over an earlier anchor outside it: of s9 and s2, with only s2
    // in the chapter, s2 is taken. Otherwise the first with a known place serves.
    const anchor = anchors.find((id) => sceneIds.has(id)) ?? anchors.find((id) => places.has(id));
    const { storyTime = 0, presentationOrder = { chapter: 0, pos: 0 }, lineTags = [] } = places.get(anchor ?? "") ?? {};
    // The scene is spread last, so whatever it brings itself overrides the anchor's values and the
    // episode.
    const placed = { storyTime, presentationOrder, lineTags, episodeId, ...scene };
    places.set(scene.id, placed);
    return placed;
  };
  return proposals.map((proposal) => ({ ...proposal, op: withPlacedScene(proposal.op, place) }));
}

function withPlacedScene(
  edit: AtomicEditOp,
  place: (scene: SceneNodeWrite, anchors: readonly string[]) => SceneNodeWrite,
): AtomicEditOp {
  switch (edit.op) {
    case "add_plot_bridge":
      return { ...edit, bridgeScene: place(edit.bridgeScene, [edit.between.fromSceneId, edit.between.toSceneId]) };
    case "add_suspense":
      // Suspense may be added without a scene of its own; then there is nothing to place.
      if (!edit.suspenseScene) return edit;
      return { ...edit, suspenseScene: place(edit.suspenseScene, [edit.atSceneId, edit.resolveTowardsSceneId]) };
    case "insert_twist":
      return { ...edit, twistScene: place(edit.twistScene, [edit.afterSceneId, ...edit.rewireEdgesTo]) };
    default:
      return edit;
  }
}
