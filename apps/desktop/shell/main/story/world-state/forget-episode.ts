/*
 * Removes an episode's slices, summary, search entries and synopsis in one transaction, and
 * returns the story times and subjects that were affected. What was folded from the slices is
 * invalidated from the earliest deleted story time on.
 */
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteChapterSummaryRetrievalRows } from "./chapter-summaries";
import { backfillWorldSliceEpisodeIds } from "./slice-episodes";
import { forgetCheckpoints, markSummariesOvertaken } from "./slice-writes";
import type { WorldChange } from "./world-counts";

/** Takes out what was read from a chapter that is no more, and whatever was folded from it. */
export function forgetEpisode(database: StoryDatabase, projectId: string, episodeId: string): WorldChange {
  return database.transaction((db) => {
    // Must come first, because everything below finds slices by their episode_id.
    backfillWorldSliceEpisodeIds(database, projectId);
    // Read before the delete: the subjects are found through the episode's slices, which are gone
    // afterwards.
    const subjectIds = db
      .prepare<[string, string], string>(
        `SELECT DISTINCT subject_id FROM tessary_world_patch
         WHERE slice_id IN (SELECT id FROM tessary_world_slice WHERE project_id = ? AND episode_id = ?)`,
      )
      .pluck()
      .all(projectId, episodeId);
    const storyTimes = db
      .prepare<[string, string], number>(
        "DELETE FROM tessary_world_slice WHERE project_id = ? AND episode_id = ? RETURNING story_time",
      )
      .pluck()
      .all(projectId, episodeId);
    if (storyTimes.length > 0) {
      // Slices at 7, 4 and 9 give 4, as a fold that ends before 4 took in none of them. Without
      // the length check, the minimum of nothing would be Infinity.
      const from = Math.min(...storyTimes);
      forgetCheckpoints(db, projectId, subjectIds, from);
      markSummariesOvertaken(db, projectId, [episodeId], from);
    }
    // Runs even when no slice was deleted, since a summary can exist for a chapter from which
    // nothing was extracted.
    db.prepare("DELETE FROM tessary_chapter_summary WHERE project_id = ? AND episode_id = ?").run(projectId, episodeId);
    deleteChapterSummaryRetrievalRows(database, projectId, [episodeId]);
    db.prepare("DELETE FROM tessary_chapter_synopsis WHERE project_id = ? AND episode_id = ?").run(
      projectId,
      episodeId,
    );
    return { storyTimes, subjectIds };
  });
}
