import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import {
  contentHashSchema,
  craftCardIdSchema,
  craftTeachingIdSchema,
  craftTermIdSchema,
  materialIdSchema,
} from "../identifiers";
import { materialTierSchema } from "../materials/material-records";
import { textRange } from "../text-range";
import { craftCardCategorySchema } from "./card-categories";

export const CRAFT_TEACHING_RANKS = ["approved", "normal", "rejected"] as const;
export const craftTeachingRankSchema = z.enum(CRAFT_TEACHING_RANKS);
export type CraftTeachingRank = z.infer<typeof craftTeachingRankSchema>;

export const CRAFT_CARD_STATUSES = ["pending_review", "verified", "rejected"] as const;
export const craftCardStatusSchema = z.enum(CRAFT_CARD_STATUSES);
export type CraftCardStatus = z.infer<typeof craftCardStatusSchema>;

/** Where a passage stands in a material. */
export const craftTeachingAnchorSchema = z.object({
  /** 0 also for a material without chapters. */
  chapterIndex: countFromZero,
  ...textRange,
});
export type CraftTeachingAnchor = z.infer<typeof craftTeachingAnchorSchema>;

/** Further passages that bear out a technique found in a novel, such as where a set-up pays off. */
export const craftTeachingEvidenceSchema = z.object({
  anchors: z.array(craftTeachingAnchorSchema).min(1),
  level: z.enum(["strong", "weak"]),
  /** Of the text in which the anchors were found: after an edit they may point elsewhere. */
  derivedHash: contentHashSchema,
});
export type CraftTeachingEvidence = z.infer<typeof craftTeachingEvidenceSchema>;

/** A quoted passage with its source: what a teaching is made of, whether or not it has found its card. */
export const quotedPassageSchema = z.object({
  materialId: materialIdSchema,
  materialContentHash: contentHashSchema,
  author: z.string().nullable(),
  quote: nonEmptyText,
  anchor: craftTeachingAnchorSchema,
  /** Claimed by a document about writing, or found at work in a novel. Missing means the former. */
  originKind: z.enum(["doc_claim", "decon_instance"]).optional(),
  bookTitle: z.string().nullable().optional(),
  originTier: materialTierSchema.exclude(["unspecified"]).optional(),
  evidence: craftTeachingEvidenceSchema.optional(),
});
export type QuotedPassage = z.infer<typeof quotedPassageSchema>;

export const craftTeachingSchema = z.object({
  teachingId: craftTeachingIdSchema,
  ...quotedPassageSchema.shape,
  rank: craftTeachingRankSchema,
  note: z.string().nullable(),
  /** The material has changed or is gone, so the quote needs another look. */
  stale: z.boolean(),
});
export type CraftTeaching = z.infer<typeof craftTeachingSchema>;

export const craftClaimSchema = z.object({
  condensed: nonEmptyText,
  /** How it is done. */
  points: z.array(nonEmptyText),
  scenarios: z.array(nonEmptyText),
  /** Where it does not apply, and how it is commonly misused. */
  counterexamples: z.array(nonEmptyText),
});
export type CraftClaim = z.infer<typeof craftClaimSchema>;

/** One technique of writing, with the passages that teach it. */
export const craftCardSchema = z.object({
  cardId: craftCardIdSchema,
  category: craftCardCategorySchema,
  /** May name a term that still awaits the author's approval. */
  termId: craftTermIdSchema,
  title: nonEmptyText,
  claim: craftClaimSchema,
  tags: z.array(nonEmptyText),
  teachings: z.array(craftTeachingSchema).min(1),
  /** Teachings contradict each other. They stand side by side. */
  dispute: z.boolean(),
  status: craftCardStatusSchema,
  rejectReason: z.string().nullable(),
  /** How sure the model was of category and term. */
  confidence: unitInterval,
  createdAt: nonEmptyText,
  updatedAt: nonEmptyText,
});
export type CraftCard = z.infer<typeof craftCardSchema>;
