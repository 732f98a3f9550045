import type { SceneGraph, SceneNode } from "@tessary/shared-contracts";

/** The scenes as the reader meets them. */
export function inReadingOrder(scenes: readonly SceneNode[]): SceneNode[] {
  return [...scenes].sort(
    ({ presentationOrder: one }, { presentationOrder: other }) => one.chapter - other.chapter || one.pos - other.pos,
  );
}

/** Plans of scenes in the order of their scenes. Those whose scene is not known come first, as they are stored. */
export function byReadingOrder<Plan>(
  plans: readonly Plan[],
  sceneIdOf: (plan: Plan) => string,
  graph: SceneGraph | undefined,
): Plan[] {
  const places = new Map(inReadingOrder(graph?.nodes ?? []).map(({ id }, place) => [id, place]));
  const placeOf = (plan: Plan) => places.get(sceneIdOf(plan)) ?? -1;
  return [...plans].sort((one, other) => placeOf(one) - placeOf(other));
}
