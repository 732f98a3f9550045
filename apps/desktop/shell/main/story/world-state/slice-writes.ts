import { randomUUID } from "node:crypto";
import type { WorldPatchInput, WorldPatchSource, WorldSliceInput } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { storedId } from "../../ground/database/stored-ids";
import { deleteChapterSummaryRetrievalRows } from "./chapter-summaries";
import { parseEpisodeIdFromSliceId } from "./slice-episodes";
import { PLACEHOLDER_TYPE, type SubjectRegistration } from "./subject-identity";
import type { WorldChange } from "./world-counts";

/**
 * Writes one slice with its patches and subjects, and forgets whatever was folded from the state before. A derived
 * write replaces all patches of the slice; an amendment replaces earlier amendments only.
 */
export function insertWorldSlice(
  database: StoryDatabase,
  projectId: string,
  slice: WorldSliceInput,
  patches: readonly WorldPatchInput[],
  subjects: readonly SubjectRegistration[],
  source: WorldPatchSource,
): WorldChange {
  return database.transaction((db) => {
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

    putSlice(db, projectId, sliceId, slice);
    replacePatches(db, projectId, sliceId, patches, source);
    for (const subject of subjects) putSubject(db, projectId, subject, slice.storyTime);

    const from = Math.min(slice.storyTime, before?.storyTime ?? slice.storyTime);
    const touched = new Set([...subjectsBefore, ...patches.map(({ subjectId }) => subjectId)]);
    forgetCheckpoints(db, projectId, touched, from);

    const ownEpisode = parseEpisodeIdFromSliceId(slice.id);
    const episodes = [slice.episodeId ?? ownEpisode, before && (before.episodeId ?? ownEpisode)];
    forgetSummaries(
      database,
      projectId,
      episodes.filter((episodeId) => episodeId !== undefined),
      from,
    );
    return { storyTimes: [slice.storyTime, before?.storyTime ?? slice.storyTime], subjectIds: touched };
  });
}

function putSlice(db: Database, projectId: string, sliceId: string, slice: WorldSliceInput): void {
  const { storyTime, kind, title, summary, episodeId } = slice;
  db.prepare(
    `INSERT INTO tessary_world_slice (id, project_id, story_time, kind, title, summary, episode_id)
     VALUES (@sliceId, @projectId, @storyTime, @kind, @title, @summary, @episodeId)
     ON CONFLICT (id) DO UPDATE SET story_time = excluded.story_time, kind = excluded.kind, title = excluded.title,
       summary = excluded.summary, episode_id = COALESCE(excluded.episode_id, episode_id)`,
  ).run({ sliceId, projectId, storyTime, kind, title, summary, episodeId });
}

function replacePatches(
  db: Database,
  projectId: string,
  sliceId: string,
  patches: readonly WorldPatchInput[],
  source: WorldPatchSource,
): void {
  const replaced = source === "amendment" ? "AND source = 'amendment'" : "";
  db.prepare(`DELETE FROM tessary_world_patch WHERE slice_id = ? ${replaced}`).run(sliceId);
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

/** A summary tells where the story stands, so the later chapters' summaries go with those of the changed episodes. */
export function forgetSummaries(
  database: StoryDatabase,
  projectId: string,
  changedEpisodes: readonly string[],
  from: number,
): void {
  const db = database.getDb();
  const forget = (condition: string, ...values: number[]) => {
    const episodeIds = db
      .prepare<(string | number)[], string>(
        `DELETE FROM tessary_chapter_summary WHERE project_id = ? ${condition} RETURNING episode_id`,
      )
      .pluck()
      .all(projectId, ...values);
    deleteChapterSummaryRetrievalRows(database, projectId, episodeIds);
  };

  const indexOf = db
    .prepare<[string, string], number | null>(
      "SELECT episode_index FROM tessary_chapter_summary WHERE project_id = ? AND episode_id = ?",
    )
    .pluck();
  const indexes = changedEpisodes.map((episodeId) => indexOf.get(projectId, episodeId) ?? undefined);
  if (indexes.length === 0) forget("");
  else if (indexes.every((index) => index !== undefined)) forget("AND episode_index >= ?", Math.min(...indexes));
  else forget("AND story_time_end >= ?", from);
}
