import {
  type ArcAuditResult,
  givenFields,
  parseJson,
  type RecordArcAuditRequest,
  recordOf,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";

export type AuditKind = RecordArcAuditRequest["auditKind"];

export interface ArcSummary {
  arcRef: string;
  arcKind: string;
  auditKind: string;
  fromEpisodeIndex: number;
  toEpisodeIndex: number;
  /** As it was stored; missing when that is no record. */
  result?: Record<string, unknown>;
  corruptPayload?: true;
  tokenEstimate: number;
  /** ISO 8601 with milliseconds. */
  producedAt: string;
}

type ArcSummaryRow = Omit<ArcSummary, "result" | "corruptPayload"> & { result: string };

/** What the audits of the story's arcs have found. Projects are named by registry id. */
export function createArcSummaries(database: Pick<StoryDatabase, "getDb">) {
  return {
    /** Replaces an audit of the same kind that ended with the same episode. */
    upsertArcSummary(projectId: string, auditKind: AuditKind, audit: ArcAuditResult): void {
      const { arcRef, arcKind, span } = audit;
      const result = JSON.stringify(audit);
      database
        .getDb()
        .prepare(
          `INSERT INTO tessary_arc_summary (project_id, arc_ref, arc_kind, audit_kind, from_episode_index,
             to_episode_index, result, token_estimate, produced_at)
           VALUES (@projectId, @arcRef, @arcKind, @auditKind, @fromEpisodeIndex, @toEpisodeIndex, @result,
             @tokenEstimate, @producedAt)
           ON CONFLICT (project_id, arc_ref, audit_kind, to_episode_index) DO UPDATE SET arc_kind = excluded.arc_kind,
             from_episode_index = excluded.from_episode_index, result = excluded.result,
             token_estimate = excluded.token_estimate, produced_at = excluded.produced_at`,
        )
        .run({
          projectId,
          arcRef,
          arcKind,
          auditKind,
          ...span,
          result,
          tokenEstimate: Math.ceil(result.length / 4),
          producedAt: new Date().toISOString(),
        });
    },

    /** The one with the latest end for each arc and kind of audit. */
    listLatestArcSummaries: (projectId: string, arcRef?: string): ArcSummary[] =>
      database
        .getDb()
        // With MAX the other columns are those of the same row.
        .prepare<[Record<string, unknown>], ArcSummaryRow>(
          `SELECT arc_ref AS arcRef, arc_kind AS arcKind, audit_kind AS auditKind,
             from_episode_index AS fromEpisodeIndex, MAX(to_episode_index) AS toEpisodeIndex, result,
             token_estimate AS tokenEstimate, produced_at AS producedAt
           FROM tessary_arc_summary
           WHERE project_id = @projectId AND (@arcRef IS NULL OR arc_ref = @arcRef)
           GROUP BY arc_ref, audit_kind ORDER BY arc_ref, audit_kind`,
        )
        .all({ projectId, arcRef })
        .map(rowToRecord),
  };
}

function rowToRecord({ result, ...row }: ArcSummaryRow): ArcSummary {
  const stored = recordOf(parseJson(result));
  return givenFields({ ...row, result: stored, corruptPayload: stored ? undefined : true });
}
