import { setImmediate as nextTurn } from "node:timers/promises";
import type { WorldSlice } from "@tessary/shared-contracts";
import type { WorldStore } from "../world-state/world-store";

export interface SubjectActivity {
  /** The last chapter that changes the subject, in the order of the outline. Null when none of them has a place there. */
  lastEpisodeIndex: number | null;
  /** The chapter of the last change, in the order of the story's time. */
  lastEpisodeId?: string;
}

/** A slice that counts, with the place of its chapter in the outline. */
export type PlacedSlice = Pick<WorldSlice, "id" | "storyTime" | "episodeId"> & { episodeIndex: number | undefined };

const SUBJECTS_PER_TURN = 10;

/** What the slices, which come in the order of story time, tell of each subject. Those that they never change are left out. */
export async function readStoryActivity(
  worldStore: Pick<WorldStore, "listChangingSliceIds">,
  projectId: string,
  subjectIds: readonly string[],
  slices: readonly PlacedSlice[],
): Promise<Map<string, SubjectActivity>> {
  const positions = new Map(slices.map(({ id }, position) => [id, position]));
  const activities = new Map<string, SubjectActivity>();
  for (const [at, subjectId] of subjectIds.entries()) {
    if (at % SUBJECTS_PER_TURN === SUBJECTS_PER_TURN - 1) await nextTurn();
    const changing = worldStore
      .listChangingSliceIds(projectId, subjectId)
      .flatMap((id) => positions.get(id) ?? [])
      .sort((one, other) => one - other)
      .flatMap((position) => slices[position] ?? []);
    if (changing.length > 0) activities.set(subjectId, activityIn(changing));
  }
  return activities;
}

function activityIn(changing: readonly PlacedSlice[]): SubjectActivity {
  const lastStoryTime = changing.at(-1)?.storyTime;
  const lastEpisodeIndex = changing.reduce((last, { episodeIndex = -1 }) => Math.max(last, episodeIndex), -1);
  return {
    lastEpisodeIndex: lastEpisodeIndex < 0 ? null : lastEpisodeIndex,
    // Of several at that time the first.
    lastEpisodeId: changing.find(({ storyTime }) => storyTime === lastStoryTime)?.episodeId,
  };
}
