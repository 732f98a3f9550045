/*
 * Turns the decision on one review into a card action and hands action and decision over to be
 * stored by a single call. Requests that cannot be met are refused first; then `cardActionFor`
 * picks the action, and the repository carries it out. The reply is built from the review as read
 * back afterwards.
 */
import {
  type CraftMergeReview,
  type CraftMergeReviewInput,
  type CraftMergeReviewReply,
  type CraftMergeReviewResolution,
  refuse,
} from "@tessary/shared-contracts";
import { newCraftCard, newCraftTeaching } from "./cards/new-card";
import type { Craft } from "./craft";
import type { MergeCardAction } from "./merge-reviews";

/** Carries out what the author has decided on a new claim that resembles a card. */
export async function resolveMergeReview(
  { tessaryCraftCardRepository: cards, tessaryCraftTermRepository: terms, mergeReviews }: Craft,
  { reviewId, action, note }: CraftMergeReviewInput,
): Promise<CraftMergeReviewReply> {
  const review = mergeReviews.getCraftMergeReview(reviewId);
  if (!review) return refuse("not-found", "并排任务不存在（或坏行）");
  if (review.resolution) return refuse("invalid-state", "该并排任务已裁决（裁决后不可改）");
  // Only a merge needs the old card, so the other two decisions stay open once it is deleted.
  if (action === "merge" && !cards.getCraftCard(review.existingCardId)) {
    return refuse("not-found", "对比方既有卡已删除——无法合并（可改判 independent/dismiss）");
  }

  const resolution: CraftMergeReviewResolution = { action, resolvedAt: new Date().toISOString(), note: note ?? null };
  const cardAction = cardActionFor(review, resolution, terms);
  const resolved = await cards.runCraftMergeResolveTransaction(cardAction, reviewId, resolution);
  if (!resolved.ok) {
    // The review was undecided when checked above, but another call may have decided it before
    // this one got its turn.
    if (resolved.error === "invalid-state") {
      return refuse("invalid-state", "该并排任务已裁决（并发竞态）——卡面动作已回滚");
    }
    const code = resolved.error === "not-found" ? "not-found" : "invalid-input";
    return refuse(code, "卡面动作失败——未落账，可重试");
  }

  const decided = mergeReviews.getCraftMergeReview(reviewId);
  if (!decided) return refuse("operation-failed", "回读并排任务失败");
  return {
    ok: true,
    review: decided,
    ...(cardAction.kind === "merge" && { mergedIntoCardId: cardAction.existingCardId }),
    ...(cardAction.kind === "independent" && { createdCardId: cardAction.card.cardId }),
  };
}

function cardActionFor(
  { newClaim, existingCardId, similarity }: CraftMergeReview,
  { action, note, resolvedAt }: CraftMergeReviewResolution,
  terms: Craft["tessaryCraftTermRepository"],
): MergeCardAction {
  if (action === "dismiss") return { kind: "dismiss" };
  if (action === "merge") {
    // Only a missing note is replaced, an empty one is kept. A similarity of 0.91234 is written as
    // 0.912.
    const reason = note ?? `并排对比合并（相似度 ${similarity.toFixed(3)}）`;
    return { kind: "merge", existingCardId, teaching: newCraftTeaching(newClaim, reason) };
  }
  // The claim's term may have been merged into another one while the review waited.
  const { category, termId } = terms.resolveTermTombstone(newClaim.termId) ?? newClaim;
  // Category and term come from the same source and override those of the claim, so the card
  // cannot end up with a category its term does not have.
  const card = newCraftCard({ ...newClaim, category, termId }, newCraftTeaching(newClaim, note), resolvedAt);
  return { kind: "independent", card };
}
