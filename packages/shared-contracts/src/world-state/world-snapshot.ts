import { applyPatches, type PatchFoldOptions } from "./patch-fold";
import { patchesBySubject } from "./subject-patches";
import type { ReducedState, WorldPatch } from "./world-records";

/** Small enough for a prompt. */
export const WORLD_SNAPSHOT_SUBJECT_CAP = 12;

/** A new checkpoint pays off only this many patches beyond the one that a fold started from. */
export const CHECKPOINT_MIN_PATCH_DELTA = 25;

export interface WorldSnapshotEntry {
  subjectId: string;
  state: ReducedState;
  /** How many patches were refused on the way. */
  issueCount: number;
}

/** Where several subjects stand at one story time. */
export interface WorldStateSnapshot {
  /** Missing for the latest state. */
  at?: number;
  subjects: WorldSnapshotEntry[];
  /** The episodes on which it stands although their text is another one by now. */
  outdatedEpisodeIds?: string[];
}

export interface WorldSnapshotOptions extends PatchFoldOptions {
  subjectCap?: number;
  /** The top-level members to narrow the states to; without any the states stay whole. */
  attrs?: readonly string[];
}

/** Shows the subjects that appear earliest on the timeline. */
export function buildWorldStateSnapshot(
  patches: readonly WorldPatch[],
  at?: number,
  { subjectCap = WORLD_SNAPSHOT_SUBJECT_CAP, attrs, kindResolver }: WorldSnapshotOptions = {},
): WorldStateSnapshot {
  const timeline = patches
    .filter((patch) => at === undefined || patch.storyTime <= at)
    .sort((a, b) => a.storyTime - b.storyTime);
  const shown = [...patchesBySubject(timeline)].slice(0, subjectCap);
  const entries = shown.map(([subjectId, own]) => {
    const { state, issues } = applyPatches({}, own, { kindResolver });
    return { subjectId, state, issueCount: issues.length };
  });
  const subjects = assembleWorldSnapshot(entries, attrs);
  return at === undefined ? { subjects } : { at, subjects };
}

/** Narrows the states to `attrs` and leaves out the subjects of which nothing remains to be told. */
export function assembleWorldSnapshot(
  entries: readonly WorldSnapshotEntry[],
  attrs: readonly string[] = [],
): WorldSnapshotEntry[] {
  return entries
    .map((entry) => ({ ...entry, state: narrowState(entry.state, attrs) }))
    .filter((entry) => Object.keys(entry.state).length > 0);
}

/** Keeps the top-level members named in `attrs`; without any the state stays whole. */
export function narrowState(state: ReducedState, attrs: readonly string[] = []): ReducedState {
  if (attrs.length === 0) return state;
  return Object.fromEntries(Object.entries(state).filter(([name]) => attrs.includes(name)));
}
