/*
 * Binds the craft calls of the `desktop` object it is given to plain functions, which the craft
 * slice uses for its work on cards, terms, merges and distillations. Each request hands its
 * argument on and gives back the reply as it came, refusals included; what to reload afterwards is
 * left to the caller.
 */
import type {
  BrimelDesktop,
  CraftCardPatchInput,
  CraftCardQuery,
  CraftCardReviewInput,
  CraftDistillProgressEvent,
  CraftMergeReviewInput,
  CraftTermMergeInput,
  CraftTermQuery,
} from "@tessary/shared-contracts";
import { hear, required } from "../desktop-requests";

/** Requests about craft cards, also for the pages. */
export const craftRequests = (desktop: BrimelDesktop) => ({
  // `async` matters here and below: should `required` throw, the caller gets a rejected promise,
  // as with a request that failed, and not an exception on the spot.
  listCraftCards: async (query: CraftCardQuery) => required(desktop.craftCardList)(query),
  getCraftCard: async (cardId: string) => required(desktop.craftCardGet)({ cardId }),
  patchCraftCardApi: async (input: CraftCardPatchInput) => required(desktop.craftCardPatch)(input),
  reviewCraftCardApi: async (input: CraftCardReviewInput) => required(desktop.craftCardReview)(input),
  listCraftMergeReviews: async (query: { includeResolved?: boolean }) => required(desktop.craftMergeReviewList)(query),
  resolveCraftMergeReviewApi: async (input: CraftMergeReviewInput) => required(desktop.craftMergeReviewResolve)(input),
  listCraftTerms: async (query: CraftTermQuery) => required(desktop.craftTermList)(query),
  approveCraftTermApi: async (termId: string) => required(desktop.craftTermApprove)({ termId }),
  mergeCraftTermApi: async (input: CraftTermMergeInput) => required(desktop.craftTermMerge)(input),
  runCraftDistillApi: async (input: { materialIds: string[] }) => required(desktop.craftDistillRun)(input),
  getCraftDistillStatus: async (query: { materialIds?: string[] }) => required(desktop.craftDistillStatus)(query),
  /** Null when it cannot be heard. */
  subscribeCraftDistillProgress: (callback: (event: CraftDistillProgressEvent) => void) =>
    hear(desktop.onCraftDistillProgress, callback),
});
