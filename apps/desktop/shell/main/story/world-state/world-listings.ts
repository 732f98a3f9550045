import {
  applyPatches,
  createSubjectRef,
  type FoldedState,
  groupByKey,
  narrowState,
  type PatchFoldOptions,
  parsePointer,
  type WorldPatch,
  type WorldPatchAxis,
  type WorldSlice,
  type WorldSubject,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { plainId } from "../../ground/database/stored-ids";
import { withoutNulls } from "../../ground/database/without-nulls";
import { containsSubjectRef } from "./subject-references";
import {
  allOf,
  PATCH_ORDER,
  PATCH_WITH_TIME_COLS,
  PATCHES_WITH_SLICE,
  type PatchRow,
  rowToPatch,
  SLICE_COLS,
  SUBJECT_COLS,
} from "./world-rows";

export interface SliceFilter {
  /** The earliest story time. */
  from?: number;
  /** The latest story time. */
  at?: number;
  storyTime?: number;
  episodeId?: string;
  /** Slices that change one of these subjects. */
  subjectIds?: readonly string[];
  /** Slices that change a subject of this type. */
  type?: string;
  withPatches?: boolean;
  /** Narrows the patches, not the slices. */
  axis?: WorldPatchAxis | readonly WorldPatchAxis[];
}

export type ListedSlice = WorldSlice & { patches?: WorldPatch[] };

export interface SubjectFoldOptions extends PatchFoldOptions {
  /** The top-level members to narrow the state and its issues to. */
  attrs?: readonly string[];
}

/** A change whose value names another subject. */
export type WorldRef = Pick<WorldPatch, "subjectId" | "path" | "sliceId" | "storyTime" | "value">;

export function createWorldListings({ getDb }: Pick<StoryDatabase, "getDb">) {
  const readPatches = (conditions: string, values: Record<string, unknown>): WorldPatch[] =>
    getDb()
      .prepare<[Record<string, unknown>], PatchRow>(
        `SELECT ${PATCH_WITH_TIME_COLS} FROM ${PATCHES_WITH_SLICE} WHERE ${conditions} ORDER BY ${PATCH_ORDER}`,
      )
      .all(values)
      .map(rowToPatch);

  const listWorldPatches = (
    projectId: string,
    subjectId?: string,
    at?: number,
    axis: SliceFilter["axis"] = [],
    from?: number,
  ): WorldPatch[] => {
    const conditions = allOf(
      "patch.project_id = @projectId",
      subjectId && "patch.subject_id = @subjectId",
      from !== undefined && "slice.story_time >= @from",
      at !== undefined && "slice.story_time <= @at",
      onAxes(axis),
    );
    return readPatches(conditions, { projectId, subjectId, from, at, axes: JSON.stringify([axis].flat()) });
  };

  return {
    listWorldSubjects: (projectId: string): WorldSubject[] =>
      getDb()
        .prepare<[string], WorldSubject>(
          `SELECT ${SUBJECT_COLS} FROM tessary_world_subject WHERE project_id = ? ORDER BY id`,
        )
        .all(projectId)
        .map(withoutNulls),

    /** In the order in which a fold applies them. */
    listWorldPatches,

    listWorldSlices(projectId: string, filter: SliceFilter = {}): ListedSlice[] {
      const { conditions, values } = selectionOf(projectId, filter);
      const slices = getDb()
        .prepare<[Record<string, unknown>], WorldSlice>(
          `SELECT ${SLICE_COLS} FROM tessary_world_slice AS slice WHERE ${conditions}
           ORDER BY slice.story_time, ${plainId("slice.id", "slice.project_id")}`,
        )
        .all(values)
        .map(withoutNulls);
      if (!filter.withPatches) return slices;

      const patches = readPatches(allOf(conditions, onAxes(filter.axis)), values);
      const bySlice = groupByKey(patches, (patch) => patch.sliceId);
      return slices.map((slice) => ({ ...slice, patches: bySlice.get(slice.id) ?? [] }));
    },

    /** In no particular order. */
    listChangedSubjectIds: (projectId: string): string[] =>
      getDb()
        .prepare<[string], string>("SELECT DISTINCT subject_id FROM tessary_world_patch WHERE project_id = ?")
        .pluck()
        .all(projectId),

    /** The one change of each of `subjectIds` that a fold of the selected slices applies last. */
    listLatestPatches(projectId: string, subjectIds: readonly string[], filter: SliceFilter = {}): WorldPatch[] {
      const { conditions, values } = selectionOf(projectId, filter);
      const ofSubjects = "patch.subject_id IN (SELECT value FROM json_each(@latestOf))";
      return readPatches(
        `patch.rowid IN (SELECT id FROM (
           SELECT patch.rowid AS id, ROW_NUMBER() OVER (PARTITION BY patch.subject_id
             ORDER BY slice.story_time DESC, patch.source = 'amendment' DESC, patch.rowid DESC) AS place
           FROM ${PATCHES_WITH_SLICE}
           WHERE ${allOf("patch.project_id = @projectId", ofSubjects, conditions, onAxes(filter.axis))})
         WHERE place = 1)`,
        { ...values, latestOf: JSON.stringify(subjectIds) },
      );
    },

    /** Where the subject stands at a story time, or after everything that is known of it. */
    reduceWorldSubject(
      projectId: string,
      subjectId: string,
      at?: number,
      { attrs = [], kindResolver }: SubjectFoldOptions = {},
    ): FoldedState {
      const { state, issues } = applyPatches({}, listWorldPatches(projectId, subjectId, at), { kindResolver });
      if (attrs.length === 0) return { state, issues };
      return {
        state: narrowState(state, attrs),
        issues: issues.filter(({ path }) => {
          // Also a path that was refused for its missing "/".
          const [member] = parsePointer(path.startsWith("/") ? path : `/${path}`) ?? [];
          return member && attrs.includes(member);
        }),
      };
    },

    findWorldRefs(projectId: string, subjectId: string): WorldRef[] {
      const reference = createSubjectRef(subjectId);
      // As it stands inside a JSON text. Parsing every value of a long story would take far longer.
      const text = JSON.stringify(reference);
      return readPatches("patch.project_id = @projectId AND instr(patch.value, @text) > 0", { projectId, text })
        .filter(({ value }) => containsSubjectRef(value, reference))
        .map(({ subjectId, path, sliceId, storyTime, value }) => ({ subjectId, path, sliceId, storyTime, value }));
    },
  };
}

/** The slices that a filter selects, as a condition on `slice`. */
function selectionOf(
  projectId: string,
  { from, at, storyTime, episodeId, subjectIds = [], type, axis = [] }: SliceFilter,
) {
  const conditions = allOf(
    "slice.project_id = @projectId",
    from !== undefined && "slice.story_time >= @from",
    at !== undefined && "slice.story_time <= @at",
    storyTime !== undefined && "slice.story_time = @storyTime",
    // Slices stored before episode ids existed name their episode in their id only.
    episodeId &&
      `(slice.episode_id = @episodeId OR
        (slice.episode_id IS NULL AND substr(slice.id, 1, length(@episodeId) + 1) = @episodeId || ':'))`,
    subjectIds.length > 0 &&
      `slice.id IN (SELECT slice_id FROM tessary_world_patch
        WHERE project_id = @projectId AND subject_id IN (SELECT value FROM json_each(@subjectIds)))`,
    type &&
      `slice.id IN (SELECT slice_id FROM tessary_world_patch WHERE project_id = @projectId AND subject_id IN
        (SELECT id FROM tessary_world_subject WHERE project_id = @projectId AND type = @type))`,
  );
  const lists = { subjectIds: JSON.stringify(subjectIds), axes: JSON.stringify([axis].flat()) };
  return { conditions, values: { projectId, from, at, storyTime, episodeId, type, ...lists } };
}

function onAxes(axis: SliceFilter["axis"] = []): string | false {
  return [axis].flat().length > 0 && "patch.axis IN (SELECT value FROM json_each(@axes))";
}
