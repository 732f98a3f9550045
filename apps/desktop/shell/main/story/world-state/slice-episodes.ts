import type { StoryDatabase } from "../../ground/database/connection";
import { plainId } from "../../ground/database/stored-ids";

/** The ids of slices read from a chapter are the episode's id, ":" and the story time. */
export function parseEpisodeIdFromSliceId(sliceId: string): string | undefined {
  return /^(.+):-?\d+$/s.exec(sliceId)?.[1];
}

/** Slices stored before episode ids existed get the one in their id. Answers how many got one. */
export function backfillWorldSliceEpisodeIds({ transaction }: StoryDatabase, projectId: string): number {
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
    return found.length;
  });
}
