import type { Refused } from "../../record-rules/refused";
import type { CraftCardCategory } from "./card-categories";
import type { CraftCard, CraftCardStatus, CraftClaim, CraftTeachingRank } from "./card-records";
import type { CraftDistillPhase, CraftDistillStatus } from "./distillation";
import type { CraftMergeReview, CraftMergeReviewAction } from "./merge-reviews";
import type { CraftTerm, CraftTermStatus } from "./term-records";

// What pages and main process say to each other about craft cards.

/** All that is given has to hold; of the tags, one is enough. */
export interface CraftCardQuery {
  status?: CraftCardStatus;
  category?: CraftCardCategory;
  termId?: string;
  tags?: string[];
  /** Cards that this material teaches. */
  materialId?: string;
  sort?: "confidence-asc" | "updated-desc" | "created-desc";
}

/** A card as lists show it. */
export interface CraftCardSummary
  extends Pick<CraftCard, "cardId" | "category" | "termId" | "title" | "tags" | "status" | "dispute" | "confidence">,
    Pick<CraftCard, "rejectReason" | "createdAt" | "updatedAt"> {
  /** Null when the term is gone. */
  termName: string | null;
  condensed: string;
  teachingCount: number;
  staleTeachingCount: number;
  /** Each once, in the order of the teachings. */
  materialIds: string[];
}

export type CraftCardPatch = Partial<Pick<CraftCard, "title" | "termId" | "tags" | "dispute">> & {
  claim?: Partial<CraftClaim>;
};
export interface CraftCardPatchInput {
  cardId: string;
  patch: CraftCardPatch;
}

/** Has an action, a rank, or both. */
export interface CraftCardReviewInput {
  cardId: string;
  action?: "verify" | "reject" | "recover";
  rejectReason?: string;
  teachingRank?: { teachingId: string; rank: CraftTeachingRank; note?: string };
}
/** `card` is the card as it is stored now. */
export type CraftCardReply =
  | { ok: true; card: CraftCard }
  | Refused<"invalid-input" | "not-found" | "rejected-card" | "invalid-state" | "operation-failed">;

export interface CraftMergeReviewInput {
  reviewId: string;
  action: CraftMergeReviewAction;
  note?: string;
}
export type CraftMergeReviewReply =
  | { ok: true; review: CraftMergeReview; mergedIntoCardId?: string; createdCardId?: string }
  | Refused<"invalid-input" | "not-found" | "invalid-state" | "operation-failed">;

export interface CraftTermQuery {
  status?: CraftTermStatus;
  category?: CraftCardCategory;
}
export interface CraftTermMergeInput {
  termId: string;
  mergeIntoTermId: string;
}
type RefusedTerm = Refused<"invalid-input" | "not-found" | "invalid-state" | "operation-failed">;
export type CraftTermApprovalReply = { ok: true; term: CraftTerm } | RefusedTerm;
/** `term` is the one that was merged. */
export type CraftTermMergeReply = { ok: true; term: CraftTerm; movedCardCount: number } | RefusedTerm;

/** "text-corrected": nothing but the author's corrections have changed the text since its last run. */
export type DistillSkipReason = "already-running" | "not-found" | "not-ready" | "hash-unchanged" | "text-corrected";

export type CraftDistillReply =
  | {
      ok: true;
      queued: string[];
      skipped: { materialId: string; reason: DistillSkipReason }[];
    }
  | Refused<"invalid-input" | "operation-failed">;

/** Repeated every second while a material is distilled. */
export interface CraftDistillProgressEvent {
  materialId: string;
  status: CraftDistillStatus;
  /** Null unless the run is under way. */
  phase: CraftDistillPhase | null;
  elapsedMs: number;
  error?: string;
}
