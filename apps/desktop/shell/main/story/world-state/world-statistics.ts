/*
 * Counts the changes of a project in SQL, by subject and by story time, and finds where subjects
 * were last changed. The two counts share one filter, whose conditions and bound values are built
 * by a pair of helpers that must agree on parameter names. `createWorldCounts` relies on them both
 * ways: first over batches of story times, whose partial results it merges, then for just what was
 * written to.
 */
import {
  type WorldAnchorRow,
  type WorldPatch,
  type WorldPatchAxis,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { keptStatement } from "../../ground/database/kept-statement";
import { plainId } from "../../ground/database/stored-ids";
import type { createWorldListings } from "./world-listings";
import { allOf, PATCHES_WITH_SLICE } from "./world-rows";

/** Where a subject was last changed. */
export type LastPatchFact = Pick<WorldPatch, "subjectId" | "storyTime" | "sliceId">;

export interface SubjectActivity {
  subjectId: string;
  patchCount: number;
  firstStoryTime: number;
  lastStoryTime: number;
  /** In no particular order. */
  axes: string[];
}

/** What happens at one story time. */
export type WorldAnchor = Pick<WorldAnchorRow, "t" | "subjectCount" | "patchCount" | "axisCounts">;

/** Which changes to count; all of them without any. */
export interface CountFilter {
  /**
   * An empty list selects nothing, unlike in `SliceFilter`, where it does not narrow at all. Only
   * a list left out means no limit.
   */
  storyTimes?: readonly number[];
  subjectIds?: readonly string[];
}

export function createWorldStatistics(
  { getDb }: Pick<StoryDatabase, "getDb">,
  listings: Pick<ReturnType<typeof createWorldListings>, "listChangedSubjectIds">,
) {
  return {
    /** The last story time that holds any change. */
    latestStoryTime: (projectId: string): number | undefined =>
      getDb()
        .prepare<[string], number>(
          `SELECT story_time FROM tessary_world_slice AS slice
           WHERE project_id = ? AND EXISTS (SELECT 1 FROM tessary_world_patch WHERE slice_id = slice.id)
           ORDER BY story_time DESC LIMIT 1`,
        )
        .pluck()
        .get(projectId),

    /** Of one subject, or of each that ever changed. */
    listLastPatchFacts(projectId: string, subjectId?: string): LastPatchFact[] {
      const subjectIds = subjectId === undefined ? listings.listChangedSubjectIds(projectId) : [subjectId];
      // Goes back through the slices, in this order of tables: most subjects changed in one of the last.
      const findLast = keptStatement<[string, string], LastPatchFact>(
        getDb(),
        `SELECT patch.subject_id AS subjectId, slice.story_time AS storyTime,
           ${plainId("patch.slice_id", "patch.project_id")} AS sliceId
         FROM tessary_world_slice AS slice CROSS JOIN tessary_world_patch AS patch
           ON patch.project_id = slice.project_id AND patch.slice_id = slice.id
         WHERE slice.project_id = ? AND patch.subject_id = ?
         ORDER BY slice.story_time DESC, patch.source = 'amendment', patch.rowid LIMIT 1`,
      );
      // A subject without any change yields no row and drops out of the result, so a single
      // unknown id gives an empty list.
      return subjectIds.flatMap((id) => findLast.get(projectId, id) ?? []);
    },

    // With `storyTimes` the figures cover those times only, and the caller has to merge them: 3
    // changes at 1 to 4 and 2 changes at 6 make 5 changes from 1 to 6. A subject with no matching
    // change has no row, by which the kept counts know to forget it. The axes come as one
    // comma-separated text, so no axis name may contain a comma.
    listWorldSubjectActivityStats: (projectId: string, filter?: CountFilter): SubjectActivity[] =>
      getDb()
        .prepare<[Record<string, unknown>], Omit<SubjectActivity, "axes"> & { axes: string }>(
          `SELECT patch.subject_id AS subjectId, COUNT(*) AS patchCount, MIN(slice.story_time) AS firstStoryTime,
             MAX(slice.story_time) AS lastStoryTime, GROUP_CONCAT(DISTINCT patch.axis) AS axes
           FROM ${PATCHES_WITH_SLICE} WHERE ${counted(filter)}
           GROUP BY patch.subject_id ORDER BY patch.subject_id`,
        )
        .all(countValues(projectId, filter))
        .map((row) => ({ ...row, axes: row.axes.split(",").filter(Boolean) })),

    // Each comparison yields 1 or 0, so its sum counts the changes on that axis: two cognitive and
    // one physical give 2, 1 and 0 for the rest. `subjectCount` cannot be added up from parts,
    // since a subject may occur in several; a story time has to be counted whole.
    listWorldAnchorStats: (projectId: string, filter?: CountFilter): WorldAnchor[] =>
      getDb()
        .prepare<[Record<string, unknown>], Omit<WorldAnchor, "axisCounts"> & Record<WorldPatchAxis, number>>(
          `SELECT slice.story_time AS t, COUNT(DISTINCT patch.subject_id) AS subjectCount, COUNT(*) AS patchCount,
             ${worldPatchAxisSchema.options.map((axis) => `SUM(patch.axis = '${axis}') AS ${axis}`).join(", ")}
           FROM ${PATCHES_WITH_SLICE} WHERE ${counted(filter)}
           GROUP BY slice.story_time ORDER BY slice.story_time`,
        )
        .all(countValues(projectId, filter))
        .map(({ t, subjectCount, patchCount, ...axisCounts }) => ({ t, subjectCount, patchCount, axisCounts })),
  };
}

function counted({ storyTimes, subjectIds }: CountFilter = {}): string {
  return allOf(
    // Named on one side only: it decides which index leads.
    subjectIds ? "patch.project_id = @projectId" : "slice.project_id = @projectId",
    storyTimes && "slice.story_time IN (SELECT value FROM json_each(@storyTimes))",
    subjectIds && "patch.subject_id IN (SELECT value FROM json_each(@subjectIds))",
  );
}

/**
 * A list left out stays undefined, as `JSON.stringify` returns undefined for it, and `counted`
 * then names no parameter that would need it.
 */
function countValues(projectId: string, { storyTimes, subjectIds }: CountFilter = {}) {
  return { projectId, storyTimes: JSON.stringify(storyTimes), subjectIds: JSON.stringify(subjectIds) };
}
