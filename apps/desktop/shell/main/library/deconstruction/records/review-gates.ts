import {
  DECON_REVIEW_CHECKPOINTS,
  type DeconReviewCheckpoint,
  type DeconReviewRow,
  deconReviewRowSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { createRecordTable } from "./record-table";

const reviews = createRecordTable(deconReviewRowSchema, {
  name: "tessary_decon_review",
  key: ["jobId", "checkpoint"],
  columns: { jobId: "job_id", checkpoint: "checkpoint", status: "status", note: "note", updatedAt: "updated_at" },
});

/** Where a job waits for the author, and what the author has approved. */
export function createReviewGates({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    upsertDeconReview: (row: DeconReviewRow): void => reviews.upsert(getDb(), row),
    getDeconReview: (jobId: string, checkpoint: DeconReviewCheckpoint): DeconReviewRow | null =>
      reviews.get(getDb(), jobId, checkpoint),
    /** In the order in which the job gets there. */
    listDeconReviews(jobId: string): DeconReviewRow[] {
      const rows = reviews.list(getDb(), "WHERE job_id = ?", jobId);
      return DECON_REVIEW_CHECKPOINTS.flatMap((checkpoint) => rows.find((row) => row.checkpoint === checkpoint) ?? []);
    },
  };
}
