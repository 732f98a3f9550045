import type { PresentationOrder, SceneNode } from "@tessary/shared-contracts";
import type { StoredScene } from "./scene-chapters";

/** Sorts behind every other scene, also behind those that wait for a chapter. */
export const UNORDERED_LAST: PresentationOrder = { chapter: Number.POSITIVE_INFINITY, pos: Number.POSITIVE_INFINITY };

export function readOrderKey({ presentationOrder: order }: Partial<SceneNode>): PresentationOrder {
  return Number.isFinite(order?.chapter) && Number.isFinite(order?.pos) ? (order as PresentationOrder) : UNORDERED_LAST;
}

export const storyTimeOf = ({ storyTime }: Partial<SceneNode>): number =>
  storyTime !== undefined && Number.isFinite(storyTime) ? storyTime : 0;

/** The places of the scenes in their list, in the order in which they are read. */
export function readingOrder(scenes: readonly StoredScene[]): number[] {
  const keys = scenes.map(readOrderKey);
  return sortedPlaces(
    scenes.length,
    keys.map(({ chapter }) => chapter),
    keys.map(({ pos }) => pos),
  );
}

/** The same, in the order in which they happen. */
export const storyOrder = (scenes: readonly StoredScene[]): number[] =>
  sortedPlaces(scenes.length, scenes.map(storyTimeOf));

/** Sorts numbers alone, which takes a fraction of the time that records do. Equal ones stay as they are. */
function sortedPlaces(count: number, first: readonly number[], second: readonly number[] = first): number[] {
  const places = Array.from({ length: count }, (_, place) => place);
  return places.sort((a, b) => compare(first[a] ?? 0, first[b] ?? 0) || compare(second[a] ?? 0, second[b] ?? 0));
}

/** The difference of two infinities is no number. */
const compare = (a: number, b: number): number => (a === b ? 0 : a < b ? -1 : 1);

/** Each scene's place in reading order, from 0. */
export const deriveReadIndexByNode = (scenes: readonly StoredScene[]): Map<string, number> =>
  new Map(readingOrder(scenes).map((place, index) => [scenes[place]?.id ?? "", index]));

/** Both scenes of every pair that is read in the order opposite to its story time. */
export function deriveReorderedByNode(
  scenes: readonly StoredScene[],
  order: readonly number[] = readingOrder(scenes),
): Set<string> {
  const reordered = new Set<string>();
  const read = order.flatMap((place) => scenes[place] ?? []);
  let latest = Number.NEGATIVE_INFINITY;
  for (const scene of read) {
    const time = storyTimeOf(scene);
    if (time < latest) reordered.add(scene.id);
    else latest = time;
  }
  let earliest = Number.POSITIVE_INFINITY;
  for (const scene of read.reverse()) {
    const time = storyTimeOf(scene);
    if (time > earliest) reordered.add(scene.id);
    else earliest = time;
  }
  return reordered;
}
