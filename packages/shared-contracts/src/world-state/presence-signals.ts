/*
 * Finds cognitive patches whose evidence scene differs from the scene where the physical patches
 * put the same character at that story time. Physical patches are grouped by subject and folded
 * once per subject, with a snapshot at each story time that is asked for. Each lesson is then
 * compared with its snapshot.
 */
import type { JsonValue } from "../record-rules/json-value";
import { groupByKey } from "../record-rules/keyed-list";
import { type FoldablePatch, startPatchFold } from "./patch-fold";
import { patchesBySubject } from "./subject-patches";
import type { WorldPatch } from "./world-records";

/** A character learns a fact in one scene while the physical axis places it in another. */
export interface PresenceSignal {
  characterSubjectId: string;
  factPath: string;
  evidenceSceneId: string;
  storyTime: number;
  /**
   * Taken from the folded member `presence_scene`, and never equal to `evidenceSceneId`.
   */
  presenceSceneId: string;
}

export function buildPresenceSignal(patches: readonly WorldPatch[]): PresenceSignal[] {
  const lessons = patches.filter(hasEvidence);
  const movements = patchesBySubject(patches.filter((patch) => patch.axis === "physical"));
  const presence = new Map(
    [...groupByKey(lessons, (lesson) => lesson.subjectId)].map(([subjectId, own]) => {
      // Distinct and ascending, as the single forward pass below requires: lessons at 5, 2 and 5
      // give [2, 5].
      const storyTimes = [...new Set(own.map((lesson) => lesson.storyTime))].sort((a, b) => a - b);
      return [subjectId, foldPresenceSnapshots(movements.get(subjectId) ?? [], storyTimes)];
    }),
  );
  return lessons.flatMap(({ subjectId, path, evidenceSceneId, storyTime }) => {
    const presenceSceneId = presence.get(subjectId)?.get(storyTime);
    // An unknown whereabouts is no contradiction, so it yields no signal.
    if (typeof presenceSceneId !== "string" || presenceSceneId === evidenceSceneId) return [];
    return [{ characterSubjectId: subjectId, factPath: path, evidenceSceneId, storyTime, presenceSceneId }];
  });
}

/** Where one subject is at each of the ascending story times, from its physical patches. */
export function foldPresenceSnapshots(
  patches: readonly FoldablePatch[],
  storyTimes: readonly number[],
): Map<number, JsonValue | undefined> {
  const timeline = patches.toSorted((a, b) => a.storyTime - b.storyTime);
  const { state, apply } = startPatchFold({});
  const presence = new Map<number, JsonValue | undefined>();
  let folded = 0;
  for (const storyTime of storyTimes) {
    const from = folded;
    // Past the end the time counts as infinite, which stops the loop. With patches at 1, 3 and 6
    // and story times 4 and 6, the batches are the first two patches, then the third.
    while ((timeline[folded]?.storyTime ?? Number.POSITIVE_INFINITY) <= storyTime) folded++;
    apply(timeline.slice(from, folded));
    // Later patches may change the value in place.
    presence.set(storyTime, structuredClone(state.presence_scene));
  }
  return presence;
}

/**
 * An empty scene id counts as no evidence.
 */
function hasEvidence(patch: WorldPatch): patch is WorldPatch & { evidenceSceneId: string } {
  return patch.axis === "cognitive" && !!patch.evidenceSceneId;
}
