/*
 * Stores what reviewers produced as one row per project, episode and artifact key, and reads rows
 * back as entries. The payload is text in the table: it is serialized on the way in, and both
 * readers pass their rows through rowToEntry, which parses it again. Each call asks getDb for the
 * handle and prepares its own statement, so no statement is held between calls.
 */
import {
  deserializeFeedbackPayload,
  type FeedbackLedgerArtifactKey,
  type FeedbackLedgerPayload,
  givenFields,
  serializeFeedbackPayload,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";

export interface FeedbackEntry {
  episodeId: string;
  artifactKey: FeedbackLedgerArtifactKey;
  /** Missing when the stored text is no record. */
  payload?: FeedbackLedgerPayload;
  corruptPayload?: true;
  /** ISO 8601 with milliseconds. */
  producedAt: string;
}

interface FeedbackRow extends Pick<FeedbackEntry, "episodeId" | "artifactKey" | "producedAt"> {
  payload: string;
}

/**
 * Ends inside the WHERE clause so that the read of a single entry can append one more AND. Its
 * placeholders come first: project, then episode.
 */
const SELECT_ENTRIES = `SELECT episode_id AS episodeId, artifact_key AS artifactKey, payload, produced_at AS producedAt
  FROM tessary_feedback_ledger WHERE project_id = ? AND episode_id = ?`;

/** What the last run of each episode was told by its reviewers. Projects are named by registry id. */
export function createFeedbackLedger(database: Pick<StoryDatabase, "getDb">) {
  return {
    // A second write under the same three keys replaces payload and time in place, so one row
    // remains.
    upsertFeedbackLedger(
      projectId: string,
      episodeId: string,
      artifactKey: FeedbackLedgerArtifactKey,
      payload: FeedbackLedgerPayload,
    ): void {
      database
        .getDb()
        .prepare(
          `INSERT INTO tessary_feedback_ledger (project_id, episode_id, artifact_key, payload, produced_at)
           VALUES (?, ?, ?, ?, ?)
           ON CONFLICT (project_id, episode_id, artifact_key)
             DO UPDATE SET payload = excluded.payload, produced_at = excluded.produced_at`,
        )
        .run(projectId, episodeId, artifactKey, serializeFeedbackPayload(payload), new Date().toISOString());
    },

    readFeedbackLedger(
      projectId: string,
      episodeId: string,
      artifactKey: FeedbackLedgerArtifactKey,
    ): FeedbackEntry | undefined {
      const row = database
        .getDb()
        .prepare<string[], FeedbackRow>(`${SELECT_ENTRIES} AND artifact_key = ?`)
        .get(projectId, episodeId, artifactKey);
      return row && rowToEntry(row);
    },

    // The query has no ORDER BY, so callers must not count on an order.
    readEpisodeFeedback: (projectId: string, episodeId: string): FeedbackEntry[] =>
      database.getDb().prepare<string[], FeedbackRow>(SELECT_ENTRIES).all(projectId, episodeId).map(rowToEntry),
  };
}

/**
 * Text that parses to no record, such as [1], does not fail the read: the entry comes back marked
 * as corrupt, and the episode's other entries still arrive.
 */
function rowToEntry({ payload: stored, ...row }: FeedbackRow): FeedbackEntry {
  const payload = deserializeFeedbackPayload(stored);
  return givenFields({ ...row, payload, corruptPayload: payload ? undefined : true });
}
