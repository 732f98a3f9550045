import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { plainId } from "../../ground/database/stored-ids";

/** The ids of slices read from a chapter are the episode's id, ":" and the story time. */
export function parseEpisodeIdFromSliceId(sliceId: string): string | undefined {
  return /^(.+):-?\d+$/s.exec(sliceId)?.[1];
}

/**
 * Slices stored before episode ids existed get the one in their id, and all of them the place that their chapter has in the
 * outline now. Without places only the ids. Answers how many slices got an id.
 */
export function backfillWorldSliceEpisodeIds(
  { transaction }: Pick<StoryDatabase, "transaction">,
  projectId: string,
  indexById: ReadonlyMap<string, number> = new Map(),
): number {
  return transaction((db) => {
    const slices = db
      .prepare<[string], { storedId: string; id: string }>(
        `SELECT id AS storedId, ${plainId("id")} AS id FROM tessary_world_slice
         WHERE project_id = ? AND episode_id IS NULL`,
      )
      .all(projectId);
    const write = db.prepare("UPDATE tessary_world_slice SET episode_id = ? WHERE id = ?");
    const found = slices.flatMap(({ storedId, id }) => {
      const episodeId = parseEpisodeIdFromSliceId(id);
      return episodeId === undefined ? [] : [{ storedId, episodeId }];
    });
    for (const { storedId, episodeId } of found) write.run(episodeId, storedId);
    if (indexById.size > 0) placeEpisodes(db, projectId, indexById);
    return found.length;
  });
}

/** Chapters that are not in the outline any more keep their last place. */
export function placeEpisodes(db: Database, projectId: string, indexById: ReadonlyMap<string, number>): void {
  placeSummaries(db, projectId, indexById);
  const moved = db
    .prepare<[string], { episodeId: string; episodeIndex: number | null }>(
      `SELECT DISTINCT episode_id AS episodeId, episode_index AS episodeIndex FROM tessary_world_slice
       WHERE project_id = ? AND episode_id IS NOT NULL`,
    )
    .all(projectId)
    .filter(({ episodeId, episodeIndex }) => (indexById.get(episodeId) ?? episodeIndex) !== episodeIndex);
  if (moved.length === 0) return;
  const place = db.prepare("UPDATE tessary_world_slice SET episode_index = ? WHERE project_id = ? AND episode_id = ?");
  for (const { episodeId } of moved) place.run(indexById.get(episodeId), projectId, episodeId);
  // Where several chapters tell of one hour, their facts may follow each other differently now.
  db.prepare(
    `DELETE FROM tessary_world_checkpoint WHERE project_id = @projectId AND at_story_time >= (
       SELECT MIN(story_time) FROM (SELECT story_time FROM tessary_world_slice WHERE project_id = @projectId
         GROUP BY story_time HAVING COUNT(DISTINCT episode_id) > 1))`,
  ).run({ projectId });
}

function placeSummaries(db: Database, projectId: string, indexById: ReadonlyMap<string, number>): void {
  const stored = db
    .prepare<[string], { episodeId: string; episodeIndex: number | null }>(
      "SELECT episode_id AS episodeId, episode_index AS episodeIndex FROM tessary_chapter_summary WHERE project_id = ?",
    )
    .all(projectId);
  const place = db.prepare(
    "UPDATE tessary_chapter_summary SET episode_index = ? WHERE project_id = ? AND episode_id = ?",
  );
  for (const { episodeId, episodeIndex } of stored) {
    const index = indexById.get(episodeId) ?? episodeIndex;
    if (index !== episodeIndex) place.run(index, projectId, episodeId);
  }
}
