import {
  type WorldAnchorRow,
  type WorldPatch,
  type WorldPatchAxis,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { plainId } from "../../ground/database/stored-ids";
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

export function createWorldStatistics({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    listLastPatchFacts: (projectId: string, subjectId?: string): LastPatchFact[] =>
      getDb()
        .prepare<[Record<string, unknown>], LastPatchFact>(
          `SELECT subjectId, storyTime, sliceId FROM (
             SELECT patch.subject_id AS subjectId, slice.story_time AS storyTime,
               ${plainId("patch.slice_id", "patch.project_id")} AS sliceId,
               ROW_NUMBER() OVER (PARTITION BY patch.subject_id
                 ORDER BY slice.story_time DESC, patch.source = 'amendment', patch.rowid) AS place
             FROM ${PATCHES_WITH_SLICE}
             WHERE ${allOf(
               "patch.project_id = @projectId",
               subjectId !== undefined && "patch.subject_id = @subjectId",
             )})
           WHERE place = 1 ORDER BY subjectId`,
        )
        .all({ projectId, subjectId }),

    listWorldSubjectActivityStats: (projectId: string): SubjectActivity[] =>
      getDb()
        .prepare<[string], Omit<SubjectActivity, "axes"> & { axes: string }>(
          `SELECT patch.subject_id AS subjectId, COUNT(*) AS patchCount, MIN(slice.story_time) AS firstStoryTime,
             MAX(slice.story_time) AS lastStoryTime, GROUP_CONCAT(DISTINCT patch.axis) AS axes
           FROM ${PATCHES_WITH_SLICE} WHERE patch.project_id = ? GROUP BY patch.subject_id ORDER BY patch.subject_id`,
        )
        .all(projectId)
        .map((row) => ({ ...row, axes: row.axes.split(",").filter(Boolean) })),

    listWorldAnchorStats: (projectId: string): WorldAnchor[] =>
      getDb()
        .prepare<[string], Omit<WorldAnchor, "axisCounts"> & Record<WorldPatchAxis, number>>(
          `SELECT slice.story_time AS t, COUNT(DISTINCT patch.subject_id) AS subjectCount, COUNT(*) AS patchCount,
             ${worldPatchAxisSchema.options.map((axis) => `SUM(patch.axis = '${axis}') AS ${axis}`).join(", ")}
           FROM ${PATCHES_WITH_SLICE} WHERE patch.project_id = ? GROUP BY slice.story_time ORDER BY slice.story_time`,
        )
        .all(projectId)
        .map(({ t, subjectCount, patchCount, ...axisCounts }) => ({ t, subjectCount, patchCount, axisCounts })),
  };
}
