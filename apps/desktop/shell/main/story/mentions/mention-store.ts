import {
  type MentionPresence,
  type MentionSignal,
  type MergedMentionRow,
  parseJson,
  type StoredMentionSignal,
  type TessaryMentionRow,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { SUMMARY_KIND, SUMMARY_STORY_TIME_START } from "../../ground/database/tables/world-state";
import type { Logger } from "../../ground/logging/process-logger";
import { allOf } from "../world-state/world-rows";
import type { WorldStore } from "../world-state/world-store";

const MENTION_COLS = `project_id AS projectId, episode_id AS episodeId, entry_id AS entryId, presence, declared,
  presence_shot AS presenceShot, coarse_hit AS coarseHit, plan_linked AS planLinked, coarse_count AS coarseCount,
  state_changed AS stateChanged, source, updated_at AS updatedAt`;

/** Read beyond the number asked for, to stand in for rows that cannot be read. */
const MENTION_LIST_BUFFER = 3;

export interface MentionFilter {
  entryId?: string;
  presence?: MentionPresence;
  episodeIds?: readonly string[];
}

export interface MentionAggregate {
  entryId: string;
  /** Chapters that show the card or speak of it. */
  chapterCount: number;
  lastEpisodeId: string;
}

/** Where on the timeline a card was seen last. */
export interface MentionAppearance {
  entryId: string;
  /** Both null when no chapter of the card has a story time. */
  bestStoryTime: number | null;
  bestEpisodeId: string | null;
  /** Some chapter of the card has no story time. */
  hasUnresolvedWindow: boolean;
}

export interface EpisodeSignals {
  episodeId: string;
  signals: StoredMentionSignal[];
}

export interface MentionStoreNeeds {
  database: StoryDatabase;
  worldStore: Pick<WorldStore, "markSummaryOutdated" | "markSynopsisOutdated">;
  log: Logger;
}

export type MentionStore = ReturnType<typeof createMentionStore>;

/** Which chapter shows or names which card, and where writer and text disagree. Projects are named by registry id. */
export function createMentionStore({ database, worldStore, log }: MentionStoreNeeds) {
  const { getDb, transaction } = database;

  const degradeEpisodeToConservative = (projectId: string, episodeId: string): number =>
    getDb()
      .prepare(
        `UPDATE tessary_mention SET declared = 0, source = 'conservative', updated_at = datetime('now')
         WHERE project_id = ? AND episode_id = ?`,
      )
      .run(projectId, episodeId).changes;

  const deleteEpisodeMentionSignals = (projectId: string, episodeId: string): number =>
    getDb()
      .prepare("DELETE FROM tessary_mention_signals WHERE project_id = ? AND episode_id = ?")
      .run(projectId, episodeId).changes;

  return {
    /** The episode's rows are then exactly these. Its signals stay when none are given. */
    upsertEpisodeMentions(
      projectId: string,
      episodeId: string,
      rows: readonly MergedMentionRow[],
      signals?: readonly MentionSignal[],
    ): void {
      transaction((db) => {
        db.prepare("DELETE FROM tessary_mention WHERE project_id = ? AND episode_id = ?").run(projectId, episodeId);
        const write = db.prepare(
          `INSERT INTO tessary_mention (project_id, episode_id, entry_id, presence, declared, presence_shot, coarse_hit,
             plan_linked, coarse_count, state_changed, source)
           VALUES (@projectId, @episodeId, @entryId, @presence, @declared, @presenceShot, @coarseHit,
             @planLinked, @coarseCount, @stateChanged, @source)`,
        );
        for (const row of rows) write.run({ ...row, projectId, episodeId });
        if (!signals) return;
        db.prepare(
          `INSERT INTO tessary_mention_signals (project_id, episode_id, signals) VALUES (?, ?, ?)
           ON CONFLICT (project_id, episode_id) DO UPDATE SET signals = excluded.signals, updated_at = datetime('now')`,
        ).run(projectId, episodeId, JSON.stringify(signals));
      });
    },

    /** By episode id, then by card. */
    queryMentionLedger: (projectId: string, { entryId, presence, episodeIds }: MentionFilter = {}) =>
      getDb()
        .prepare<[Record<string, unknown>], TessaryMentionRow>(
          `SELECT ${MENTION_COLS} FROM tessary_mention WHERE ${allOf(
            "project_id = @projectId",
            entryId !== undefined && "entry_id = @entryId",
            presence !== undefined && "presence = @presence",
            episodeIds && "episode_id IN (SELECT value FROM json_each(@episodeIds))",
          )} ORDER BY episode_id, entry_id`,
        )
        .all({ projectId, entryId, presence, episodeIds: JSON.stringify(episodeIds) }),

    /** The episodes with any rows, in no particular order. */
    listRecordedEpisodeIds: (projectId: string): string[] =>
      getDb()
        .prepare<[string], string>("SELECT DISTINCT episode_id FROM tessary_mention WHERE project_id = ?")
        .pluck()
        .all(projectId),

    /** How often and where last each card appears, by card. */
    getMentionAggregates: (projectId: string): MentionAggregate[] =>
      getDb()
        .prepare<[Record<string, unknown>], EntryRow>(lastEpisodeByEntry("episode_index", "place, episode_id"))
        .all({ projectId })
        .map(({ entryId, episodeCount, episodeId }) => ({
          entryId,
          chapterCount: episodeCount,
          lastEpisodeId: episodeId,
        })),

    /** By card. */
    aggregateMentionAppearance: (projectId: string): MentionAppearance[] =>
      getDb()
        .prepare<[Record<string, unknown>], EntryRow>(
          lastEpisodeByEntry(
            `iif(${SUMMARY_KIND} = 'object', ifnull(story_time_end, ${SUMMARY_STORY_TIME_START}), NULL)`,
            "place, episode_id DESC",
          ),
        )
        .all({ projectId })
        .map(({ entryId, episodeCount, placedCount, episodeId, place }) => ({
          entryId,
          bestStoryTime: place,
          bestEpisodeId: place === null ? null : episodeId,
          hasUnresolvedWindow: placedCount < episodeCount,
        })),

    /** For a chapter whose text was rewritten: what the writer declared of the old one holds no more. */
    degradeEpisodeMentions: (projectId: string, episodeId: string): { changedRows: number; synopsisMarked: boolean } =>
      transaction(() => {
        const changedRows = degradeEpisodeToConservative(projectId, episodeId);
        deleteEpisodeMentionSignals(projectId, episodeId);
        worldStore.markSummaryOutdated(projectId, episodeId);
        return { changedRows, synopsisMarked: worldStore.markSynopsisOutdated(projectId, episodeId) };
      }),

    /** The latest chapters first, also those without any disagreement. */
    listRecentEpisodeMentionSignals(projectId: string, limit: number): EpisodeSignals[] {
      const rows = getDb()
        .prepare<[string, number], { episodeId: string; signals: string }>(
          `SELECT noted.episode_id AS episodeId, signals
           FROM tessary_mention_signals AS noted LEFT JOIN tessary_chapter_summary USING (project_id, episode_id)
           WHERE noted.project_id = ?
           ORDER BY episode_index IS NULL, episode_index DESC, noted.updated_at DESC, noted.episode_id DESC LIMIT ?`,
        )
        .all(projectId, limit + MENTION_LIST_BUFFER);
      return rows
        .flatMap(({ episodeId, signals }) => {
          const stored = parseJson(signals);
          if (stored === undefined) {
            log.warn({ projectId, episodeId }, "listRecentEpisodeMentionSignals: signals JSON unreadable → skip row");
          }
          return Array.isArray(stored) ? [{ episodeId, signals: stored }] : [];
        })
        .slice(0, limit);
    },
  };
}

interface EntryRow {
  entryId: string;
  episodeCount: number;
  /** Episodes that have a place. */
  placedCount: number;
  /** The last one in the order, with its place. */
  episodeId: string;
  place: number | null;
}

/**
 * Reads each card with its last episode. `place` is told by the episode's summary, and episodes without one come first in
 * the order. With MAX the other columns are those of the same row.
 */
function lastEpisodeByEntry(place: string, order: string): string {
  return `WITH episode AS MATERIALIZED (
      SELECT episode_id, place, ROW_NUMBER() OVER (ORDER BY place IS NOT NULL, ${order}) AS position
      FROM (
        SELECT recorded.episode_id, ${place} AS place
        FROM (SELECT DISTINCT episode_id FROM tessary_mention WHERE project_id = @projectId) AS recorded
        LEFT JOIN tessary_chapter_summary AS told
          ON told.project_id = @projectId AND told.episode_id = recorded.episode_id))
    SELECT entry_id AS entryId, COUNT(*) AS episodeCount, COUNT(place) AS placedCount, episode_id AS episodeId, place,
      MAX(position)
    -- Left to itself the database goes through all episodes for every single mention.
    FROM episode CROSS JOIN tessary_mention USING (episode_id)
    WHERE project_id = @projectId GROUP BY entry_id ORDER BY entry_id`;
}
