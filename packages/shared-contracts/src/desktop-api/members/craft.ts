import { push, request } from "../member-kinds";
import { CRAFT_DISTILL_PROGRESS_CHANNEL } from "../push-channels";

/** Craft cards. */
export const craftMembers = {
  craftDistillRun: request("craft:distill-run").as<(input: unknown) => unknown>(),
  craftDistillStatus: request("craft:distill-status").as<(input: unknown) => unknown>(),
  craftCardList: request("craft:card-list").as<(input: unknown) => unknown>(),
  craftCardGet: request("craft:card-get").as<(input: unknown) => unknown>(),
  craftCardPatch: request("craft:card-patch").as<(input: unknown) => unknown>(),
  craftCardReview: request("craft:card-review").as<(input: unknown) => unknown>(),
  craftMergeReviewList: request("craft:merge-review-list").as<(input: unknown) => unknown>(),
  craftMergeReviewResolve: request("craft:merge-review-resolve").as<(input: unknown) => unknown>(),
  craftTermList: request("craft:term-list").as<(input: unknown) => unknown>(),
  craftTermApprove: request("craft:term-approve").as<(input: unknown) => unknown>(),
  craftTermMerge: request("craft:term-merge").as<(input: unknown) => unknown>(),
  onCraftDistillProgress: push(CRAFT_DISTILL_PROGRESS_CHANNEL).as<unknown>(),
};
