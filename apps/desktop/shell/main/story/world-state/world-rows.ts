import { type JsonValue, parseJson, type WorldPatch } from "@tessary/shared-contracts";
import { plainId } from "../../ground/database/stored-ids";
import { withoutNulls } from "../../ground/database/without-nulls";

export const SUBJECT_COLS =
  "id, type, name, source_card_id AS sourceCardId, first_seen_story_time AS firstSeenStoryTime";

export const SLICE_COLS = `${plainId("slice.id", "slice.project_id")} AS id, slice.project_id AS projectId,
  slice.story_time AS storyTime, slice.kind, slice.title, slice.summary, slice.episode_id AS episodeId`;

export const PATCH_WITH_TIME_COLS = `patch.id, ${plainId("patch.slice_id", "patch.project_id")} AS sliceId,
  patch.subject_id AS subjectId, patch.path, patch.op, patch.value, patch.axis, patch.source, patch.summary,
  patch.evidence_scene_id AS evidenceSceneId, slice.story_time AS storyTime`;

/** The row number tells the place in the order of writing. */
export const PATCH_WINDOW_COLS = `${PATCH_WITH_TIME_COLS}, patch.rowid AS _rowid`;

export const PATCHES_WITH_SLICE = `tessary_world_patch AS patch
  JOIN tessary_world_slice AS slice ON slice.id = patch.slice_id`;

/** At equal story time amendments come last, and so they win; then the chapters as the reader meets them. */
export const PATCH_ORDER = "slice.story_time, patch.source = 'amendment', slice.episode_index, patch.rowid";

/** Joins the conditions that apply. */
export function allOf(...conditions: (string | false | undefined)[]): string {
  return conditions.filter(Boolean).join(" AND ");
}

export type PatchRow = Omit<WorldPatch, "value"> & { value: string | null };

export function rowToPatch({ value, ...fields }: PatchRow): WorldPatch {
  const patch: WorldPatch = withoutNulls(fields);
  const parsed = value === null ? undefined : parseJson(value);
  // Whatever a JSON text holds is a JSON value.
  if (parsed !== undefined) patch.value = parsed as JsonValue;
  return patch;
}
