import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import { contentHashSchema, craftTermIdSchema, materialIdSchema } from "../identifiers";
import { craftCardCategorySchema } from "./card-categories";
import { craftClaimSchema } from "./card-records";

export const CRAFT_DISTILL_STATUSES = ["pending", "running", "done", "failed", "material-deleted"] as const;
export const craftDistillStatusSchema = z.enum(CRAFT_DISTILL_STATUSES);
export type CraftDistillStatus = z.infer<typeof craftDistillStatusSchema>;

/** In the order in which a run passes them. */
export const CRAFT_DISTILL_PHASES = ["extracting", "categorizing", "dedup", "landing"] as const;
export const craftDistillPhaseSchema = z.enum(CRAFT_DISTILL_PHASES);
export type CraftDistillPhase = z.infer<typeof craftDistillPhaseSchema>;

export const craftDistillStatsSchema = z.object({
  claims: countFromZero,
  /** Claims whose quote stands where the model said. */
  anchored: countFromZero,
  droppedNoAnchor: countFromZero,
  /** Items that were no claims at all. They are not among `claims`. */
  droppedMalformed: countFromZero,
  droppedNoCategory: countFromZero,
  /** Claims so close to a card that they were added to it. */
  mergedAuto: countFromZero,
  /** Claims close enough to a card to ask the author. */
  mergeReviews: countFromZero,
  newCards: countFromZero,
  disputes: countFromZero,
});
export type CraftDistillStats = z.infer<typeof craftDistillStatsSchema>;

/** One claim as the extracting model hands it in. */
export const craftClaimExtractionItemSchema = craftClaimSchema.extend({
  /** Paragraphs numbered through the whole text, also when the model saw a part of it. The end is exclusive. */
  paraRange: z.object({ start: countFromZero, end: countFromZero }),
  quote: nonEmptyText,
  tags: z.array(nonEmptyText),
});
export type CraftClaimExtractionItem = z.infer<typeof craftClaimExtractionItemSchema>;

/** What a run could not make cards of. The next one makes up for that alone. */
export const craftDistillRestSchema = z.object({
  /** Those of which the model gave no readable account, by their first paragraphs and words. */
  portions: z.array(z.object({ firstParagraph: countFromZero, beginning: z.string() })),
  /** Claims that found no place in the vocabulary. */
  claims: z.array(craftClaimExtractionItemSchema),
  /** Without these claims. */
  stats: craftDistillStatsSchema,
});
export type CraftDistillRest = z.infer<typeof craftDistillRestSchema>;

/** How far the distillation of a material has come. Each material has one. */
export const craftDistillLedgerSchema = z.object({
  materialId: materialIdSchema,
  contentHash: contentHashSchema,
  derivedHash: contentHashSchema,
  status: craftDistillStatusSchema,
  stats: craftDistillStatsSchema,
  /** Null unless a run is under way. */
  phase: craftDistillPhaseSchema.nullable(),
  /** Why a run failed, or a note on one that did not. */
  error: z.string().nullable(),
  /** When the last run was completed. */
  distilledAt: nonEmptyText.nullable(),
  rest: craftDistillRestSchema.optional().catch(undefined),
});
export type CraftDistillLedger = z.infer<typeof craftDistillLedgerSchema>;

export const craftKnownTermCategorizationSchema = z.object({
  category: craftCardCategorySchema,
  termId: craftTermIdSchema,
  confidence: unitInterval,
});
export type CraftKnownTermCategorization = z.infer<typeof craftKnownTermCategorizationSchema>;

/** An answer that has a `proposedTerm` is a proposal, whatever else it carries. */
export const craftProposedTermCategorizationSchema = z.object({
  proposedTerm: z.object({ category: craftCardCategorySchema, name: nonEmptyText }),
  confidence: unitInterval,
});
export type CraftProposedTermCategorization = z.infer<typeof craftProposedTermCategorizationSchema>;

/** Whether two claims contradict each other. */
export const craftDisputeVerdictOutputSchema = z.object({ dispute: z.boolean(), reason: nonEmptyText });
export type CraftDisputeVerdictOutput = z.infer<typeof craftDisputeVerdictOutputSchema>;
