import { type ChapterStateSummary, parseJson, recordOf } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import { chapterSummaryEntryId } from "../../ground/database/entry-ids";
import {
  SUMMARY_KIND,
  SUMMARY_SAYS_OUTDATED,
  SUMMARY_STORY_TIME_START,
} from "../../ground/database/tables/world-state";
import type { WorldCheckpointInput, WorldCheckpoints } from "./checkpoints";
import { MENTION_SYNOPSIS_STALE_NOTE, withSynopsis } from "./synopses";
import { allOf } from "./world-rows";

export interface ChapterSummaryInput {
  episodeId: string;
  /** The place in the outline, from 0; null for an episode without one. */
  episodeIndex: number | null;
  /** Null when nothing was extracted from the chapter. */
  storyTimeEnd: number | null;
  summary: ChapterStateSummary;
  tokenEstimate: number;
  truncated: boolean;
  /** The last patch that the project had when the summary was written; 0 once it has been overtaken. */
  patchRowidHigh: number;
}
export type ChapterSummary = ChapterSummaryInput & { updatedAt: string };

export interface ChapterSummaryFilter {
  episodeIds?: readonly string[];
  /** Both bounds are inclusive. Episodes without an index lie outside of any. */
  fromIndex?: number;
  toIndex?: number;
}

export interface SummaryState {
  /** The chapter was rewritten since. A synopsis alone may be older: only the next writer can renew that. */
  isOutdated: boolean;
}

export interface EpisodeStoryTimeWindow {
  episodeId: string;
  episodeIndex: number | null;
  storyTimeStart: number | null;
  storyTimeEnd: number | null;
}

const SUMMARY_ORDER = "episode_index IS NULL, episode_index, episode_id";

export function createChapterSummaries(
  { getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">,
  { insertWorldCheckpoints }: Pick<WorldCheckpoints, "insertWorldCheckpoints">,
) {
  const upsertChapterSummary = (projectId: string, row: ChapterSummaryInput): void => {
    getDb()
      .prepare(
        `INSERT INTO tessary_chapter_summary
           (project_id, episode_id, episode_index, story_time_end, summary, token_estimate, truncated, patch_rowid_high)
         VALUES
           (@projectId, @episodeId, @episodeIndex, @storyTimeEnd, @summary, @tokenEstimate, @truncated, @patchRowidHigh)
         ON CONFLICT (project_id, episode_id) DO UPDATE SET episode_index = excluded.episode_index,
           story_time_end = excluded.story_time_end, summary = excluded.summary,
           token_estimate = excluded.token_estimate, truncated = excluded.truncated,
           patch_rowid_high = excluded.patch_rowid_high, updated_at = datetime('now')`,
      )
      .run({ ...row, projectId, summary: JSON.stringify(row.summary), truncated: Number(row.truncated) });
  };

  return {
    upsertChapterSummary,

    /** Together, so that nobody sees the summary without the checkpoints that its folds have advanced. */
    upsertChapterSummaryWithCheckpoints(
      projectId: string,
      row: ChapterSummaryInput,
      checkpoints: readonly WorldCheckpointInput[],
    ): void {
      transaction(() => {
        upsertChapterSummary(projectId, row);
        insertWorldCheckpoints(projectId, checkpoints);
      });
    },

    /** The episodes before whose end something has changed since. */
    listOvertakenSummaries: (projectId: string): string[] =>
      getDb()
        .prepare<[string], string>(
          "SELECT episode_id FROM tessary_chapter_summary WHERE project_id = ? AND patch_rowid_high = 0",
        )
        .pluck()
        .all(projectId),

    /** The chapter was rewritten. Until the summary is made anew, it says so itself. */
    markSummaryOutdated(projectId: string, episodeId: string): void {
      getDb()
        .prepare(
          `UPDATE tessary_chapter_summary SET summary = json_set(summary, '$.degradedNote',
             concat_ws('；', nullif(summary ->> '$.degradedNote', ''), @note))
           WHERE project_id = @projectId AND episode_id = @episodeId
             AND ${SUMMARY_KIND} = 'object' AND NOT ${SUMMARY_SAYS_OUTDATED}`,
        )
        .run({ projectId, episodeId, note: MENTION_SYNOPSIS_STALE_NOTE });
    },

    /** In the order of the outline, then the episodes that are not in it. Each with the synopsis of its chapter. */
    listChapterSummaries(projectId: string, filter: ChapterSummaryFilter = {}): ChapterSummary[] {
      const { episodeIds = [], fromIndex, toIndex } = filter;
      const conditions = allOf(
        "project_id = @projectId",
        episodeIds.length > 0 && "episode_id IN (SELECT value FROM json_each(@episodeIds))",
        fromIndex !== undefined && "episode_index >= @fromIndex",
        toIndex !== undefined && "episode_index <= @toIndex",
      );
      return getDb()
        .prepare<[Record<string, unknown>], ChapterSummaryRow>(
          `SELECT episode_id AS episodeId, episode_index AS episodeIndex, story_time_end AS storyTimeEnd, summary,
             token_estimate AS tokenEstimate, truncated, patch_rowid_high AS patchRowidHigh, updated_at AS updatedAt,
             synopsis, outdated
           FROM tessary_chapter_summary LEFT JOIN tessary_chapter_synopsis USING (project_id, episode_id)
           WHERE ${conditions} ORDER BY ${SUMMARY_ORDER}`,
        )
        .all({ projectId, episodeIds: JSON.stringify(episodeIds), fromIndex, toIndex })
        .flatMap(({ synopsis, outdated, ...row }) => {
          const stored = recordOf(parseJson(row.summary));
          if (!stored) return [];
          // Every object in this column was written as a chapter's summary.
          const summary = withSynopsis(stored as ChapterStateSummary, synopsis, outdated === 1);
          return [{ ...row, summary, truncated: row.truncated === 1 }];
        });
    },

    /** By episode. Does not read the summaries whole, as the listing above does. */
    listSummaryStates(projectId: string): ReadonlyMap<string, SummaryState> {
      const rows = getDb()
        .prepare<[Record<string, unknown>], { episodeId: string; isOutdated: number }>(
          `SELECT episode_id AS episodeId, episode_id IN (
             SELECT episode_id FROM tessary_chapter_summary INDEXED BY idx_chapter_summary_outdated
               WHERE project_id = @projectId AND ${SUMMARY_SAYS_OUTDATED}
           ) AS isOutdated
           FROM tessary_chapter_summary
           WHERE project_id = @projectId AND ${SUMMARY_KIND} = 'object'`,
        )
        .all({ projectId });
      return new Map(rows.map(({ episodeId, isOutdated }) => [episodeId, { isOutdated: isOutdated === 1 }]));
    },

    /** The rewritten chapters whose former text still tells how the subjects stand. */
    listOutdatedEpisodes: (projectId: string, subjectIds: readonly string[]): string[] =>
      getDb()
        .prepare<[Record<string, unknown>], string>(
          `SELECT episode_id FROM tessary_chapter_summary AS told INDEXED BY idx_chapter_summary_outdated
           WHERE project_id = @projectId AND ${SUMMARY_SAYS_OUTDATED} AND EXISTS (
             SELECT 1 FROM tessary_world_slice AS slice JOIN tessary_world_patch AS patch ON patch.slice_id = slice.id
             WHERE slice.project_id = @projectId AND slice.episode_id = told.episode_id
               AND patch.subject_id IN (SELECT value FROM json_each(@subjectIds)))`,
        )
        .pluck()
        .all({ projectId, subjectIds: JSON.stringify(subjectIds) }),

    /** Which part of the timeline each summarised episode tells. */
    listEpisodeStoryTimeWindows: (projectId: string): EpisodeStoryTimeWindow[] =>
      getDb()
        .prepare<[string], EpisodeStoryTimeWindow>(
          `SELECT episode_id AS episodeId, episode_index AS episodeIndex, ${SUMMARY_STORY_TIME_START} AS storyTimeStart,
             story_time_end AS storyTimeEnd
           FROM tessary_chapter_summary WHERE project_id = ? AND ${SUMMARY_KIND} = 'object' ORDER BY ${SUMMARY_ORDER}`,
        )
        .all(projectId),
  };
}

/** Takes the summaries out of the story search. */
export function deleteChapterSummaryRetrievalRows(
  { getDb, isSqliteVecAvailable }: StoryDatabase,
  projectId: string,
  episodeIds: readonly string[],
): void {
  const db = getDb();
  const deleteEntry = db.prepare("DELETE FROM tessary_entry WHERE entry_id = ? AND source_kind = 'chapter_summary'");
  const entryIds = episodeIds.map((episodeId) => chapterSummaryEntryId(projectId, episodeId));
  for (const entryId of entryIds) deleteEntry.run(entryId);
  if (isSqliteVecAvailable()) deleteVectors(db, entryIds);
}

type ChapterSummaryRow = Omit<ChapterSummary, "summary" | "truncated"> & {
  summary: string;
  truncated: number;
  synopsis: string | null;
  outdated: number | null;
};
