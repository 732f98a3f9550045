import { setImmediate as nextTurn } from "node:timers/promises";
import { groupByKey, type WorldPatch } from "@tessary/shared-contracts";
import type { createWorldListings, ListedSlice, SliceFilter } from "./world-listings";

// The patches of a long novel take seconds to read. Here they are read in steps, with a turn of the event loop between,
// so that the author can go on working.

/** The patches of so many slices are read within some 20 ms. */
const SLICES_TOGETHER = 10;

type Listings = Pick<
  ReturnType<typeof createWorldListings>,
  "listWorldSlices" | "listWorldPatches" | "listChangedSubjectIds" | "findLatestPatch"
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
  for await (const storyTime of storyTimesInTurns(slices)) {
    const together = worldStore.listWorldSlices(projectId, { storyTime, axis: filter.axis, withPatches: true });
    listed.push(...together.filter(({ id }) => wanted.has(id)));
  }
  return listed;
}

/** The slices that hold the latest change of a subject, with no other patches. */
export async function listLatestInTurns(
  worldStore: Listings,
  projectId: string,
  filter: SliceFilter,
): Promise<ListedSlice[]> {
  const latest: WorldPatch[] = [];
  for (const subjectId of worldStore.listChangedSubjectIds(projectId)) {
    // A hero's thousands of changes alone take some 20 ms.
    await nextTurn();
    latest.push(...[worldStore.findLatestPatch(projectId, subjectId, filter)].filter((patch) => patch !== undefined));
  }
  const bySlice = groupByKey(latest, ({ sliceId }) => sliceId);
  return worldStore.listWorldSlices(projectId, { ...filter, withPatches: false }).flatMap((slice) => {
    const patches = bySlice.get(slice.id);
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
  for await (const storyTimes of storyTimesInTurns(worldStore.listWorldSlices(projectId, { at }))) {
    portions.push(worldStore.listWorldPatches(projectId, undefined, at, axis, storyTimes));
  }
  return portions.flat();
}

/**
 * The story times of a few of the slices at once, which come in the order of story time. All slices of one story time
 * stay together, since their patches are ordered among each other.
 */
export async function* storyTimesInTurns(
  slices: readonly Pick<ListedSlice, "storyTime">[],
): AsyncGenerator<readonly number[]> {
  const storyTimes = slices.map(({ storyTime }) => storyTime);
  for (let start = 0; start < storyTimes.length; ) {
    if (start > 0) await nextTurn();
    const together = new Set(storyTimes.slice(start, start + SLICES_TOGETHER));
    yield [...together];
    start += SLICES_TOGETHER;
    while (start < storyTimes.length && together.has(storyTimes[start] ?? 0)) start++;
  }
}
