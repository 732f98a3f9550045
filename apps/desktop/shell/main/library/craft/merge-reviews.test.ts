/*
 * Checks how reviews of near-duplicate claims are listed, decided and kept open, on a library
 * opened anew for each test. Reviews are inserted straight into the store, then decided either by
 * marking them alone or through the card store's transaction, which changes cards as well. The
 * later tests look at both sides after a refusal, since card and review must change together or
 * not at all.
 */
import type { CraftMergeReview, CraftMergeReviewAction } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CraftLibrary, openCraftLibrary, teachingOf } from "../../../../../../tests/support/craft-library";
import { newCraftCard } from "./cards/new-card";

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

const resolution = (action: CraftMergeReviewAction) => ({ action, resolvedAt: "2031-02-01T00:00:00.000Z", note: null });

/**
 * The number sets the id, quote, claim and day of creation, so a higher one is a newer review. It
 * has to be a single digit, because the day is written with one leading zero. Fields in changes
 * win over these defaults.
 */
function addReview(at: number, existingCardId: string, changes: Partial<CraftMergeReview> = {}): CraftMergeReview {
  const { materialId, materialContentHash, author, quote, anchor } = teachingOf(`引文${at}`);
  const claim = { condensed: `第${at}种说法`, points: [], scenarios: [], counterexamples: [] };
  // Takes a term that the library knows, so the claim refers to an existing one.
  const { category, termId } = library.terms.listCraftTerms()[0] as { category: "fubi"; termId: string };
  const review: CraftMergeReview = {
    reviewId: `mrev-${String(at).padStart(12, "0")}`,
    newClaim: {
      claim,
      materialId,
      materialContentHash,
      author,
      quote,
      anchor,
      category,
      termId,
      tags: [],
      confidence: 0.5,
    },
    existingCardId,
    similarity: 0.9,
    resolution: null,
    createdAt: `2031-01-0${at}`,
    ...changes,
  };
  library.mergeReviews.insertCraftMergeReview(review);
  return review;
}

it("keeps the open questions apart from the decided ones, the oldest first", () => {
  const { mergeReviews, database } = library;
  // Inserted before the older one, so the expected order can only come from the creation time.
  const newer = addReview(3, "card-000000000001", { disputeHint: { dispute: true, reason: "一个说快，一个说慢" } });
  const older = addReview(1, "card-000000000001");
  const damaged = addReview(2, "card-000000000001");
  // Leaves the row in place with broken JSON. The list must skip it and still show its neighbours,
  // and a lookup by id answers null instead of throwing.
  database
    .getDb()
    .prepare("UPDATE tessary_craft_merge_review SET new_claim_json = '{' WHERE review_id = ?")
    .run(damaged.reviewId);
  expect(mergeReviews.listCraftMergeReviews()).toEqual([older, newer]);
  expect(mergeReviews.getCraftMergeReview(damaged.reviewId)).toBeNull();

  mergeReviews.markCraftMergeReviewResolved(older.reviewId, resolution("dismiss"));
  expect(mergeReviews.listCraftMergeReviews()).toEqual([newer]);
  const decided = { ...older, resolution: resolution("dismiss") };
  // A decided review keeps its place by creation time and does not move to the end.
  expect(mergeReviews.listCraftMergeReviews({ includeResolved: true })).toEqual([decided, newer]);
});

it("decides a review once, however many decisions are under way", async () => {
  const { cards, provider, mergeReviews, addCard } = library;
  provider.model = "embedder";
  const existing = addCard();
  const { reviewId, newClaim } = addReview(1, existing.cardId);
  const independent = newCraftCard(newClaim, teachingOf(newClaim.quote), "2031-02-01");
  const teaching = teachingOf(newClaim.quote);
  // The first waits for its vector, so the second overtakes it.
  const [slow, quick] = await Promise.all([
    cards.runCraftMergeResolveTransaction(
      { kind: "independent", card: independent },
      reviewId,
      resolution("independent"),
    ),
    cards.runCraftMergeResolveTransaction(
      { kind: "merge", existingCardId: existing.cardId, teaching },
      reviewId,
      resolution("merge"),
    ),
  ]);
  // The empty object matches whatever teaching the card had before. The array must have exactly
  // two entries, so the new teaching was added once.
  expect(quick).toMatchObject({ ok: true, card: { cardId: existing.cardId, teachings: [{}, teaching] } });
  expect(slow).toEqual({ ok: false, error: "invalid-state" });
  // The card is inserted before the review is found to be decided, so its absence shows that the
  // insert was rolled back.
  expect(cards.getCraftCard(independent.cardId)).toBeNull();
  expect(mergeReviews.getCraftMergeReview(reviewId)?.resolution).toEqual(resolution("merge"));
});

it("stays open when the cards could not be changed", async () => {
  const { cards, mergeReviews, addCard } = library;
  const existing = addCard();
  const { reviewId, newClaim } = addReview(1, existing.cardId);
  const teaching = teachingOf(newClaim.quote);
  const resolve = (action: Parameters<typeof cards.runCraftMergeResolveTransaction>[0]) =>
    cards.runCraftMergeResolveTransaction(action, reviewId, resolution(action.kind));

  // A new card under an id already in use breaks the database's unique rule. That is no expected
  // refusal, so it is thrown and not turned into a reply.
  const taken = { ...newCraftCard(newClaim, teaching, "2031-02-01"), cardId: existing.cardId };
  await expect(resolve({ kind: "independent", card: taken })).rejects.toThrow(/UNIQUE/);
  // With the card gone a merge has no target and is refused as not-found, although the review
  // itself still exists.
  cards.deleteCraftCardRow(existing.cardId);
  expect(await resolve({ kind: "merge", existingCardId: existing.cardId, teaching })).toEqual({
    ok: false,
    error: "not-found",
  });
  // Neither the thrown error nor the refusal has closed the review.
  expect(mergeReviews.listCraftMergeReviews()).toHaveLength(1);
  // Dismissing touches no card, so it works even though the card of this review is gone.
  expect(await resolve({ kind: "dismiss" })).toEqual({ ok: true });
  expect(mergeReviews.listCraftMergeReviews()).toEqual([]);
});
