import { setImmediate as nextTurn } from "node:timers/promises";
import type { WorldPatch } from "@tessary/shared-contracts";
import type { createWorldListings, ListedSlice, SliceFilter } from "./world-listings";

// The patches of a long novel take seconds to read. Here they are read in steps, with a turn of the event loop between,
// so that the author can go on working.

/** The patches of so many slices are read within some 20 ms. */
const SLICES_TOGETHER = 10;
const SUBJECTS_TOGETHER = 25;

type Listings = Pick<
  ReturnType<typeof createWorldListings>,
  "listWorldSlices" | "listWorldPatches" | "listChangedSubjectIds" | "listLatestPatches"
>;

/** What `listWorldSlices` answers with patches. */
export async function listSlicesInTurns(
  worldStore: Listings,
  projectId: string,
  filter: SliceFilter,
): Promise<ListedSlice[]> {
  const slices = worldStore.listWorldSlices(projectId, { ...filter, withPatches: false });
  const wanted = new Set(slices.map(({ id }) => id));
  const listed: ListedSlice[] = [];
  for await (const span of spansInTurns(slices)) {
    const near = worldStore.listWorldSlices(projectId, { ...span, axis: filter.axis, withPatches: true });
    listed.push(...near.filter(({ id }) => wanted.has(id)));
  }
  return listed;
}

/** The slices that hold the latest change of a subject, with no other patches. */
export async function listLatestInTurns(
  worldStore: Listings,
  projectId: string,
  filter: SliceFilter,
): Promise<ListedSlice[]> {
  const subjectIds = worldStore.listChangedSubjectIds(projectId);
  const latest = new Map<string, WorldPatch[]>();
  for (let start = 0; start < subjectIds.length; start += SUBJECTS_TOGETHER) {
    if (start > 0) await nextTurn();
    const portion = subjectIds.slice(start, start + SUBJECTS_TOGETHER);
    for (const patch of worldStore.listLatestPatches(projectId, portion, filter)) {
      latest.set(patch.sliceId, [...(latest.get(patch.sliceId) ?? []), patch]);
    }
  }
  return worldStore.listWorldSlices(projectId, { ...filter, withPatches: false }).flatMap((slice) => {
    const patches = latest.get(slice.id);
    return patches ? { ...slice, patches } : [];
  });
}

/** What `listWorldPatches` answers for all subjects. */
export async function listPatchesInTurns(
  worldStore: Listings,
  projectId: string,
  { at, axis }: Pick<SliceFilter, "at" | "axis">,
): Promise<WorldPatch[]> {
  const portions: WorldPatch[][] = [];
  for await (const span of spansInTurns(worldStore.listWorldSlices(projectId, { at }))) {
    portions.push(worldStore.listWorldPatches(projectId, undefined, span.at, axis, span.from));
  }
  return portions.flat();
}

/**
 * Spans of story time, each with a few of the slices, which come in the order of story time. Those of one story time are
 * never parted, since their patches are ordered among each other.
 */
export async function* spansInTurns(
  slices: readonly Pick<ListedSlice, "storyTime">[],
): AsyncGenerator<{ from: number; at: number }> {
  const storyTimes = slices.map(({ storyTime }) => storyTime);
  for (let start = 0; start < storyTimes.length; ) {
    if (start > 0) await nextTurn();
    const [from = 0, ...others] = storyTimes.slice(start, start + SLICES_TOGETHER);
    const at = others.at(-1) ?? from;
    yield { from, at };
    start = storyTimes.lastIndexOf(at) + 1;
  }
}
