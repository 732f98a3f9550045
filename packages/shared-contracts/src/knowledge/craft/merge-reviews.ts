import { z } from "zod";
import { nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import { craftCardIdSchema, craftMergeReviewIdSchema, craftTermIdSchema } from "../identifiers";
import { craftCardCategorySchema } from "./card-categories";
import { craftClaimSchema, quotedPassageSchema } from "./card-records";
import { craftDisputeVerdictOutputSchema } from "./distillation";

/** The new claim joins the existing card, gets a card of its own, or is dropped. */
export const CRAFT_MERGE_REVIEW_ACTIONS = ["merge", "independent", "dismiss"] as const;
export const craftMergeReviewActionSchema = z.enum(CRAFT_MERGE_REVIEW_ACTIONS);
export type CraftMergeReviewAction = z.infer<typeof craftMergeReviewActionSchema>;

export const craftMergeReviewResolutionSchema = z.object({
  action: craftMergeReviewActionSchema,
  resolvedAt: nonEmptyText,
  note: z.string().nullable(),
});
export type CraftMergeReviewResolution = z.infer<typeof craftMergeReviewResolutionSchema>;

/** A new claim beside the card that it resembles, for the author to decide. */
export const craftMergeReviewSchema = z.object({
  reviewId: craftMergeReviewIdSchema,
  /** All that a teaching or a card needs once the author has decided. */
  newClaim: z.object({
    claim: craftClaimSchema,
    ...quotedPassageSchema.shape,
    category: craftCardCategorySchema,
    termId: craftTermIdSchema,
    tags: z.array(nonEmptyText),
    confidence: unitInterval,
  }),
  existingCardId: craftCardIdSchema,
  similarity: unitInterval,
  /** Missing when no verdict could be had. */
  disputeHint: craftDisputeVerdictOutputSchema.optional(),
  /** Null while the review is open. Written once. */
  resolution: craftMergeReviewResolutionSchema.nullable(),
  createdAt: nonEmptyText,
});
export type CraftMergeReview = z.infer<typeof craftMergeReviewSchema>;
