import {
  givenFields,
  type WorldAnchorRow,
  type WorldPatch,
  type WorldSlice,
  type WorldSubject,
  type WorldSubjectRow,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import { computeEpRange } from "./episode-range";
import { PLACEHOLDER_TYPE } from "./subject-identity";
import type { SubjectActivity, WorldAnchor } from "./world-statistics";

export const AXIS_ORDER = worldPatchAxisSchema.options;

export function subjectRowFor(subject: WorldSubject, activity?: SubjectActivity): WorldSubjectRow {
  return {
    ...subject,
    patchCount: activity?.patchCount ?? 0,
    lastStoryTime: activity?.lastStoryTime ?? null,
    axes: AXIS_ORDER.filter((axis) => activity?.axes.includes(axis)),
  };
}

/** Stands in for a subject of which only the changes are known. */
export function unregisteredSubject(id: string, firstSeenStoryTime: number): WorldSubject {
  return { id, type: PLACEHOLDER_TYPE, firstSeenStoryTime };
}

/** What the panel shows of one story time; `slices` are those at it, in the order of their ids. */
export function anchorRowFor(counts: WorldAnchor, slices: readonly WorldSlice[] = []): WorldAnchorRow {
  const title = slices.map((slice) => slice.title).find(Boolean);
  const epRange = computeEpRange(slices.map(({ episodeId }) => episodeId));
  return givenFields({ ...counts, title, label: title, epRange });
}

export function countPatches(t: number, patches: readonly WorldPatch[]): WorldAnchor {
  const axisCounts = { physical: 0, cognitive: 0, emotional: 0, relational: 0, factional: 0 };
  // The database holds whatever was once written.
  for (const { axis } of patches) if (Object.hasOwn(axisCounts, axis)) axisCounts[axis]++;
  const subjectCount = new Set(patches.map(({ subjectId }) => subjectId)).size;
  return { t, subjectCount, patchCount: patches.length, axisCounts };
}
