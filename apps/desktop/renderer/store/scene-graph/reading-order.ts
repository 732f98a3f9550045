import type { PresentationOrder, SceneNode } from "@tessary/shared-contracts";
import type { StoredScene } from "./scene-chapters";

/** Sorts behind every other scene, also behind those that wait for a chapter. */
export const UNORDERED_LAST: PresentationOrder = { chapter: Number.POSITIVE_INFINITY, pos: Number.POSITIVE_INFINITY };

export function readOrderKey({ presentationOrder: order }: Partial<SceneNode>): PresentationOrder {
  return Number.isFinite(order?.chapter) && Number.isFinite(order?.pos) ? (order as PresentationOrder) : UNORDERED_LAST;
}

export const storyTimeOf = ({ storyTime }: Partial<SceneNode>): number =>
  storyTime !== undefined && Number.isFinite(storyTime) ? storyTime : 0;

/** Each scene's place in reading order, from 0. */
export function deriveReadIndexByNode(scenes: readonly StoredScene[]): Map<string, number> {
  const keyed = scenes.map((scene) => ({ id: scene.id, key: readOrderKey(scene) }));
  keyed.sort((a, b) => compare(a.key.chapter, b.key.chapter) || compare(a.key.pos, b.key.pos));
  return new Map(keyed.map(({ id }, index) => [id, index]));
}

/** The difference of two infinities is no number. */
const compare = (a: number, b: number): number => (a === b ? 0 : a < b ? -1 : 1);

/** Both scenes of every pair that is read in the order opposite to its story time. */
export function deriveReorderedByNode(
  scenes: readonly StoredScene[],
  readIndexByNode: ReadonlyMap<string, number> = deriveReadIndexByNode(scenes),
): Set<string> {
  const inReadingOrder = scenes.toSorted((a, b) => (readIndexByNode.get(a.id) ?? 0) - (readIndexByNode.get(b.id) ?? 0));
  const reordered = new Set<string>();
  let latest = Number.NEGATIVE_INFINITY;
  for (const scene of inReadingOrder) {
    if (storyTimeOf(scene) < latest) reordered.add(scene.id);
    latest = Math.max(latest, storyTimeOf(scene));
  }
  let earliest = Number.POSITIVE_INFINITY;
  for (const scene of inReadingOrder.reverse()) {
    if (storyTimeOf(scene) > earliest) reordered.add(scene.id);
    earliest = Math.min(earliest, storyTimeOf(scene));
  }
  return reordered;
}
