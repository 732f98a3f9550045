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
import { keptStatement } from "../../ground/database/kept-statement";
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
  /** The latest story time. */
  at?: number;
  storyTime?: number | readonly number[];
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
    storyTime?: SliceFilter["storyTime"],
  ): WorldPatch[] => {
    const conditions = allOf(
      // Named on one side only: it decides which index leads, that of the subjects or that of the story times.
      subjectId ? "patch.project_id = @projectId" : "slice.project_id = @projectId",
      subjectId && "patch.subject_id = @subjectId",
      at !== undefined && "slice.story_time <= @at",
      storyTime !== undefined && AT_STORY_TIMES,
      onAxes(axis),
    );
    return readPatches(conditions, { projectId, subjectId, at, ...asLists({ axes: axis, storyTimes: storyTime }) });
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

    /** The slices that change the subject, in no particular order. */
    listChangingSliceIds: (projectId: string, subjectId: string): string[] =>
      keptStatement<[string, string], string>(
        getDb(),
        `SELECT DISTINCT ${plainId("slice_id")} FROM tessary_world_patch WHERE project_id = ? AND subject_id = ?`,
      )
        .pluck()
        .all(projectId, subjectId),

    /** The change that a fold of the selected slices applies last to the subject. */
    findLatestPatch(projectId: string, subjectId: string, filter: SliceFilter = {}): WorldPatch | undefined {
      const { conditions, values } = selectionOf(projectId, filter);
      const ofSubject = "patch.project_id = @projectId AND patch.subject_id = @latestOf";
      const row = getDb()
        .prepare<[Record<string, unknown>], PatchRow>(
          `SELECT ${PATCH_WITH_TIME_COLS} FROM ${PATCHES_WITH_SLICE}
           WHERE ${allOf(ofSubject, conditions, onAxes(filter.axis))}
           ORDER BY slice.story_time DESC, patch.source = 'amendment' DESC, slice.episode_index DESC,
             patch.rowid DESC LIMIT 1`,
        )
        .get({ ...values, latestOf: subjectId });
      return row && rowToPatch(row);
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
function selectionOf(projectId: string, { at, storyTime, episodeId, subjectIds = [], type, axis }: SliceFilter) {
  const conditions = allOf(
    "slice.project_id = @projectId",
    at !== undefined && "slice.story_time <= @at",
    storyTime !== undefined && AT_STORY_TIMES,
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
  const lists = asLists({ subjectIds, storyTimes: storyTime, axes: axis });
  return { conditions, values: { projectId, at, episodeId, type, ...lists } };
}

function onAxes(axis: SliceFilter["axis"] = []): string | false {
  return [axis].flat().length > 0 && "patch.axis IN (SELECT value FROM json_each(@axes))";
}

const AT_STORY_TIMES = "slice.story_time IN (SELECT value FROM json_each(@storyTimes))";

/** One value or several, as a statement takes them. */
function asLists(values: Record<string, unknown>): Record<string, string> {
  return Object.fromEntries(Object.entries(values).map(([name, value = []]) => [name, JSON.stringify([value].flat())]));
}
