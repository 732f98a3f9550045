import { setImmediate as nextTurn } from "node:timers/promises";
import {
  compareCodeUnits,
  type MentionPresence,
  type MentionSignal,
  type MergedMentionRow,
  parseJson,
  type StoredMentionSignal,
  type TessaryMentionRow,
} from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { SUMMARY_KIND, SUMMARY_STORY_TIME_START } from "../../ground/database/tables/world-state";
import { mapInTurns } from "../../ground/in-turns";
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
  worldStore: Pick<WorldStore, "markSummaryOutdated" | "markSynopsisOutdated" | "markAmendmentsOvertaken">;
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
    async getMentionAggregates(projectId: string): Promise<MentionAggregate[]> {
      const found = await lastEpisodes(getDb(), projectId, "episode_index", "place, episodeId");
      return found.map(({ entryId, episodeCount, episodeId }) => ({
        entryId,
        chapterCount: episodeCount,
        lastEpisodeId: episodeId,
      }));
    },

    /** By card. */
    async aggregateMentionAppearance(projectId: string): Promise<MentionAppearance[]> {
      const storyTime = `iif(${SUMMARY_KIND} = 'object', ifnull(story_time_end, ${SUMMARY_STORY_TIME_START}), NULL)`;
      const found = await lastEpisodes(getDb(), projectId, storyTime, "place, episodeId DESC");
      return found.map(({ entryId, episodeCount, placedCount, episodeId, place }) => ({
        entryId,
        bestStoryTime: place,
        bestEpisodeId: place === null ? null : episodeId,
        hasUnresolvedWindow: placedCount < episodeCount,
      }));
    },

    /** For a chapter that was deleted. */
    forgetEpisodeMentions(projectId: string, episodeId: string): void {
      transaction((db) => {
        db.prepare("DELETE FROM tessary_mention WHERE project_id = ? AND episode_id = ?").run(projectId, episodeId);
        deleteEpisodeMentionSignals(projectId, episodeId);
      });
    },

    /**
     * For a chapter whose text was rewritten: what the writer declared of the old one holds no more, and neither do
     * corrections, unless it is still the same text, of which the ledgers lack a part.
     */
    degradeEpisodeMentions: (
      projectId: string,
      episodeId: string,
      isSameText = false,
    ): { changedRows: number; synopsisMarked: boolean } =>
      transaction(() => {
        if (!isSameText) worldStore.markAmendmentsOvertaken(projectId, episodeId);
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

interface LastEpisode {
  entryId: string;
  episodeCount: number;
  /** Episodes that have a place. */
  placedCount: number;
  /** The last one in the order, with its place. */
  episodeId: string;
  place: number | null;
}

/** Their mentions are read within some 10 ms. */
const EPISODES_TOGETHER = 500;

/**
 * Each card with its last episode, by card. `place` is told by the episode's summary, and episodes without one come first in
 * the order. The database would need four times as long to group a long novel's mentions by card itself.
 */
async function lastEpisodes(db: Database, projectId: string, place: string, order: string): Promise<LastEpisode[]> {
  const entryIds = await entriesByEpisode(db, projectId);
  const episodes = db
    .prepare<[object], Pick<LastEpisode, "episodeId" | "place">>(
      `SELECT recorded.value AS episodeId, ${place} AS place
       FROM json_each(@episodeIds) AS recorded LEFT JOIN tessary_chapter_summary AS told
         ON told.project_id = @projectId AND told.episode_id = recorded.value
       ORDER BY place IS NOT NULL, ${order}`,
    )
    .all({ projectId, episodeIds: JSON.stringify([...entryIds.keys()]) });
  const byEntry = new Map<string, LastEpisode>();
  await mapInTurns(episodes, (last) => {
    for (const entryId of JSON.parse(entryIds.get(last.episodeId) ?? "[]") as string[]) {
      const entry = byEntry.get(entryId) ?? { entryId, episodeCount: 0, placedCount: 0, ...last };
      entry.episodeCount += 1;
      if (last.place !== null) entry.placedCount += 1;
      byEntry.set(entryId, Object.assign(entry, last));
    }
  });
  return [...byEntry.values()].sort((one, other) => compareCodeUnits(one.entryId, other.entryId));
}

/** The ids of each episode's cards, as a JSON list. */
async function entriesByEpisode(db: Database, projectId: string): Promise<Map<string, string>> {
  const read = db
    .prepare<[object], [episodeId: string, entryIds: string]>(
      `SELECT episode_id, json_group_array(entry_id) FROM tessary_mention
       WHERE project_id = @projectId AND episode_id > @after GROUP BY episode_id ORDER BY episode_id LIMIT @most`,
    )
    .raw();
  const found: [string, string][] = [];
  for (let count = EPISODES_TOGETHER; count === EPISODES_TOGETHER; ) {
    const together = read.all({ projectId, after: found.at(-1)?.[0] ?? "", most: EPISODES_TOGETHER });
    found.push(...together);
    count = together.length;
    await nextTurn();
  }
  return new Map(found);
}
