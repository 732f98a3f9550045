import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { deconJobIdSchema } from "../identifiers";
import { deconSpanSchema } from "./book-facts";
import { deconPassSchema } from "./passes";

export const DECON_PRODUCT_UNIT_PATTERN = /^(?:all|arcs|stats|(?:(?:ch|arc):)?\d+)$/;

export const deconProductRowSchema = z.object({
  jobId: deconJobIdSchema,
  pass: deconPassSchema,
  unit: z.string().regex(DECON_PRODUCT_UNIT_PATTERN),
  /** Its shape depends on pass and unit. */
  payload: z.unknown(),
  updatedAt: nonEmptyText,
});
export type DeconProductRow = z.infer<typeof deconProductRowSchema>;

export const DECON_REPORT_KINDS = ["book_reading", "chapter_review", "scene_annotation", "style_report"] as const;
export const deconReportKindSchema = z.enum(DECON_REPORT_KINDS);
export type DeconReportKind = z.infer<typeof deconReportKindSchema>;

/** The number of a scene is its rank among the scenes worth annotating. */
export const DECON_REPORT_UNIT_PATTERN = /^(?:all|(?:ch|scene):\d+)$/;

export const deconReportRowSchema = z.object({
  jobId: deconJobIdSchema,
  kind: deconReportKindSchema,
  unit: z.string().regex(DECON_REPORT_UNIT_PATTERN),
  contentMd: nonEmptyText,
  anchors: z.array(deconSpanSchema),
  dimension: nonEmptyText.nullable(),
  updatedAt: nonEmptyText,
});
export type DeconReportRow = z.infer<typeof deconReportRowSchema>;

/** Where a job waits for the author, in the order in which it gets there. */
export const DECON_REVIEW_CHECKPOINTS = ["dictionary", "canon", "craft"] as const;
export const deconReviewCheckpointSchema = z.enum(DECON_REVIEW_CHECKPOINTS);
export type DeconReviewCheckpoint = z.infer<typeof deconReviewCheckpointSchema>;

/** "off": the author chose to let the job run through. */
export const DECON_REVIEW_STATUSES = ["pending", "approved", "off"] as const;
export const deconReviewStatusSchema = z.enum(DECON_REVIEW_STATUSES);
export type DeconReviewStatus = z.infer<typeof deconReviewStatusSchema>;

export const deconReviewRowSchema = z.object({
  jobId: deconJobIdSchema,
  checkpoint: deconReviewCheckpointSchema,
  status: deconReviewStatusSchema,
  note: z.string().nullable(),
  updatedAt: nonEmptyText,
});
export type DeconReviewRow = z.infer<typeof deconReviewRowSchema>;
