import { randomUUID } from "node:crypto";
import type { WorldPatchInput, WorldPatchSource, WorldSliceInput } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { storedId } from "../../ground/database/stored-ids";
import { parseEpisodeIdFromSliceId } from "./slice-episodes";
import { PLACEHOLDER_TYPE, type SubjectRegistration } from "./subject-identity";
import type { WorldChange } from "./world-counts";

/** A slice with the place of its chapter in the outline, where it has one. */
export type PlacedSliceInput = WorldSliceInput & { episodeIndex?: number };

/**
 * Writes one slice with its patches and subjects, and lets go of whatever was folded from the state before. What was
 * written from the same source before is replaced.
 */
export function insertWorldSlice(
  { transaction }: Pick<StoryDatabase, "transaction">,
  projectId: string,
  slice: PlacedSliceInput,
  patches: readonly WorldPatchInput[],
  subjects: readonly SubjectRegistration[],
  source: WorldPatchSource,
): WorldChange {
  return transaction((db) => {
    const sliceId = storedId(db, "tessary_world_slice", projectId, slice.id);
    const before = db
      .prepare<[string], { storyTime: number; episodeId: string | null }>(
        "SELECT story_time AS storyTime, episode_id AS episodeId FROM tessary_world_slice WHERE id = ?",
      )
      .get(sliceId);
    // Also those whose patches stay: they move with the slice.
    const subjectsBefore = db
      .prepare<[string], string>("SELECT DISTINCT subject_id FROM tessary_world_patch WHERE slice_id = ?")
      .pluck()
      .all(sliceId);
    const ownEpisode = parseEpisodeIdFromSliceId(slice.id);
    const episodeId = slice.episodeId ?? ownEpisode;

    putSlice(db, projectId, sliceId, slice);
    const overtaken = source === "derived" && episodeId ? takeBackAmendments(db, projectId, episodeId) : [];
    replacePatches(db, projectId, sliceId, patches, source);
    for (const subject of subjects) putSubject(db, projectId, subject, slice.storyTime);

    const storyTimes = [slice.storyTime, before?.storyTime ?? slice.storyTime, ...overtaken.map(({ at }) => at)];
    const subjectIds = new Set([...subjectsBefore, ...[...patches, ...overtaken].map(({ subjectId }) => subjectId)]);
    const from = Math.min(...storyTimes);
    forgetCheckpoints(db, projectId, subjectIds, from);
    const episodes = [episodeId, before && (before.episodeId ?? ownEpisode)];
    markSummariesOvertaken(
      db,
      projectId,
      episodes.filter((changed) => changed !== undefined),
      from,
      slice.episodeIndex,
    );
    return { storyTimes, subjectIds };
  });
}

function putSlice(db: Database, projectId: string, sliceId: string, slice: PlacedSliceInput): void {
  const { storyTime, kind, title, summary, episodeId, episodeIndex } = slice;
  db.prepare(
    `INSERT INTO tessary_world_slice (id, project_id, story_time, kind, title, summary, episode_id, episode_index)
     VALUES (@sliceId, @projectId, @storyTime, @kind, @title, @summary, @episodeId, @episodeIndex)
     ON CONFLICT (id) DO UPDATE SET story_time = excluded.story_time, kind = excluded.kind, title = excluded.title,
       summary = excluded.summary, episode_id = COALESCE(excluded.episode_id, episode_id),
       episode_index = COALESCE(excluded.episode_index, episode_index)`,
  ).run({ sliceId, projectId, storyTime, kind, title, summary, episodeId, episodeIndex });
}

/**
 * A correction holds as long as the text that it was held against. Once the chapter was rewritten, the next reading takes
 * it back.
 */
export function markAmendmentsOvertaken(db: Database, projectId: string, episodeId: string): void {
  db.prepare(
    `UPDATE tessary_world_patch SET overtaken = 1 WHERE source = 'amendment' AND slice_id IN
       (SELECT id FROM tessary_world_slice WHERE project_id = ? AND episode_id = ?)`,
  ).run(projectId, episodeId);
}

/** Answers where they stood. */
function takeBackAmendments(db: Database, projectId: string, episodeId: string): { subjectId: string; at: number }[] {
  return db
    .prepare<[string, string], { subjectId: string; at: number }>(
      `DELETE FROM tessary_world_patch WHERE overtaken = 1 AND slice_id IN
         (SELECT id FROM tessary_world_slice WHERE project_id = ? AND episode_id = ?)
       RETURNING subject_id AS subjectId, (SELECT story_time FROM tessary_world_slice WHERE id = slice_id) AS at`,
    )
    .all(projectId, episodeId);
}

function replacePatches(
  db: Database,
  projectId: string,
  sliceId: string,
  patches: readonly WorldPatchInput[],
  source: WorldPatchSource,
): void {
  // A correction says nothing of what others have corrected. One without any changes takes them all back.
  const isCorrection = source === "amendment" && patches.length > 0;
  const sameFacts = "AND (subject_id, path) IN (SELECT value ->> '$[0]', value ->> '$[1]' FROM json_each(@facts))";
  db.prepare(
    `DELETE FROM tessary_world_patch WHERE slice_id = @sliceId AND source = @source ${isCorrection ? sameFacts : ""}`,
  ).run({ sliceId, source, facts: JSON.stringify(patches.map(({ subjectId, path }) => [subjectId, path])) });
  const write = db.prepare(
    `INSERT INTO tessary_world_patch
       (id, slice_id, project_id, subject_id, path, op, value, axis, source, summary, evidence_scene_id)
     VALUES (@id, @sliceId, @projectId, @subjectId, @path, @op, @value, @axis, @source, @summary, @evidenceSceneId)`,
  );
  for (const { subjectId, path, op, value, axis, summary, evidenceSceneId } of patches) {
    const change = { subjectId, path, op, value: JSON.stringify(value), axis, summary, evidenceSceneId };
    write.run({ ...change, id: randomUUID(), sliceId, projectId, source });
  }
}

/** A placeholder that turns out to be a concrete subject only fills in what that one lacks. */
function putSubject(db: Database, projectId: string, subject: SubjectRegistration, sliceTime: number): void {
  const { id, type, name, sourceCardId, firstSeenStoryTime = sliceTime } = subject;
  const isFiller = "excluded.type = @placeholder AND type <> @placeholder";
  const merged = (column: string) =>
    `${column} = iif(${isFiller}, COALESCE(${column}, excluded.${column}), COALESCE(excluded.${column}, ${column}))`;
  db.prepare(
    `INSERT INTO tessary_world_subject (id, project_id, type, name, source_card_id, first_seen_story_time)
     VALUES (@id, @projectId, @type, @name, @sourceCardId, @firstSeenStoryTime)
     ON CONFLICT (project_id, id) DO UPDATE SET ${["type", "name", "source_card_id"].map(merged).join(", ")}`,
  ).run({
    id,
    projectId,
    type,
    name: name || null,
    sourceCardId: sourceCardId || null,
    firstSeenStoryTime,
    placeholder: PLACEHOLDER_TYPE,
  });
}

export function forgetCheckpoints(db: Database, projectId: string, subjectIds: Iterable<string>, from: number): void {
  const forget = db.prepare(
    "DELETE FROM tessary_world_checkpoint WHERE project_id = ? AND subject_id = ? AND at_story_time >= ?",
  );
  for (const subjectId of subjectIds) forget.run(projectId, subjectId, from);
}

/**
 * A summary tells where the story stands. Those of the changed chapters and of all behind them stay, and are made anew
 * when somebody reads them. Of a chapter without a place in the outline, those are meant that end later.
 */
export function markSummariesOvertaken(
  db: Database,
  projectId: string,
  changedEpisodes: readonly string[],
  from: number,
  episodeIndex?: number,
): void {
  const mark = (condition: string, value?: number) =>
    db
      .prepare(
        `UPDATE tessary_chapter_summary SET patch_rowid_high = 0 WHERE project_id = @projectId AND patch_rowid_high <> 0
           AND (${condition} OR episode_id IN (SELECT value FROM json_each(@changed)))`,
      )
      .run({ projectId, changed: JSON.stringify(changedEpisodes), value });

  const indexOf = db
    .prepare<[string, string], number | null>(
      "SELECT episode_index FROM tessary_chapter_summary WHERE project_id = ? AND episode_id = ?",
    )
    .pluck();
  const indexes = changedEpisodes.map((episodeId, at) => {
    const known = indexOf.get(projectId, episodeId) ?? undefined;
    return at === 0 ? (episodeIndex ?? known) : known;
  });
  if (indexes.length === 0) mark("TRUE");
  else if (indexes.every((index) => index !== undefined)) mark("episode_index >= @value", Math.min(...indexes));
  else mark("story_time_end >= @value", from);
}
