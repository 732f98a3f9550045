import type { CraftCard } from "../../knowledge/craft/card-records";
import type {
  CraftCardPatchInput,
  CraftCardQuery,
  CraftCardReply,
  CraftCardReviewInput,
  CraftCardSummary,
  CraftDistillProgressEvent,
  CraftDistillReply,
  CraftMergeReviewInput,
  CraftMergeReviewReply,
  CraftTermApprovalReply,
  CraftTermMergeInput,
  CraftTermMergeReply,
  CraftTermQuery,
} from "../../knowledge/craft/craft-requests";
import type { CraftDistillLedger } from "../../knowledge/craft/distillation";
import type { CraftMergeReview } from "../../knowledge/craft/merge-reviews";
import type { CraftTerm } from "../../knowledge/craft/term-records";
import { push, request } from "../member-kinds";
import { CRAFT_DISTILL_PROGRESS_CHANNEL } from "../push-channels";

/** Craft cards. */
export const craftMembers = {
  craftDistillRun: request("craft:distill-run").as<(input: { materialIds: string[] }) => CraftDistillReply>(),
  craftDistillStatus: request("craft:distill-status").as<(input: { materialIds?: string[] }) => CraftDistillLedger[]>(),
  craftCardList: request("craft:card-list").as<(input: CraftCardQuery) => CraftCardSummary[]>(),
  craftCardGet: request("craft:card-get").as<(input: { cardId: string }) => CraftCard | null>(),
  craftCardPatch: request("craft:card-patch").as<(input: CraftCardPatchInput) => CraftCardReply>(),
  craftCardReview: request("craft:card-review").as<(input: CraftCardReviewInput) => CraftCardReply>(),
  craftMergeReviewList:
    request("craft:merge-review-list").as<(input: { includeResolved?: boolean }) => CraftMergeReview[]>(),
  craftMergeReviewResolve:
    request("craft:merge-review-resolve").as<(input: CraftMergeReviewInput) => CraftMergeReviewReply>(),
  craftTermList: request("craft:term-list").as<(input: CraftTermQuery) => CraftTerm[]>(),
  craftTermApprove: request("craft:term-approve").as<(input: { termId: string }) => CraftTermApprovalReply>(),
  craftTermMerge: request("craft:term-merge").as<(input: CraftTermMergeInput) => CraftTermMergeReply>(),
  onCraftDistillProgress: push(CRAFT_DISTILL_PROGRESS_CHANNEL).as<CraftDistillProgressEvent>(),
};
