/*
 * Turns the categorised claims of one material into a list of writes, without carrying any of them
 * out. Each claim is embedded and compared with the stored cards and with the cards planned
 * earlier in the same run; the similarity of the nearest one then chooses between appending, a
 * review and a new card. The loop goes claim by claim, since a claim can match a card that an
 * earlier one has just planned. The counters in stats are raised along the way.
 */
import {
  type CraftClaim,
  type CraftDisputeVerdictOutput,
  type CraftDistillStats,
  type CraftMergeReview,
  type CraftTeaching,
  errorMessage,
  type Material,
  type QuotedPassage,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { CraftCardStore } from "../cards/card-store";
import { type ClaimEmbedding, NO_CLAIM_EMBEDDING } from "../cards/claim-vectors";
import { newCraftCard, newCraftTeaching } from "../cards/new-card";
import { newCraftMergeReview } from "../merge-reviews";
import { DEDUP_AUTO_SIMILARITY, DEDUP_REVIEW_SIMILARITY, type NewClaims, type PlannedCard } from "../new-claims";
import type { CategorisedClaim } from "./categorise";
import { judgeDispute } from "./judge-dispute";
import type { AskModel } from "./run-end";

/** One thing that the landing writes. */
export type LandAction =
  | ({ kind: "new-card" } & PlannedCard)
  | { kind: "append"; cardId: string; teaching: CraftTeaching; dispute: boolean }
  | { kind: "review"; review: CraftMergeReview };

export interface LandingPlan {
  /** In the order in which they have to be carried out: later ones may name cards of earlier ones. */
  actions: LandAction[];
  /** Why no claim was compared with any card. */
  dedupeOff?: string;
}

/** The vector of a claim in the model given, or none. Never fails. */
export type EmbedClaim = (condensed: string, model: ResolvedModel) => Promise<ClaimEmbedding>;

export interface PlanningInput {
  material: Material;
  ask: AskModel;
  /** Throws when the run has to end. */
  stopIfDeleted(): void;
  cards: Pick<CraftCardStore, "getCraftCard">;
  newClaims: Pick<NewClaims, "chooseModel" | "nearestCard">;
  resolveModel: () => ResolvedModel | undefined;
  embedClaim: EmbedClaim;
  /** Counted on. */
  stats: CraftDistillStats;
  log: Logger;
}

/** Decides for each claim whether it joins a card, asks the author or becomes a card of its own. Writes nothing. */
export async function planLanding(claims: readonly CategorisedClaim[], input: PlanningInput): Promise<LandingPlan> {
  const { material, cards, newClaims, embedClaim, stats, log } = input;
  // Without a model no claim gets a vector, so each one falls through to a new card, and dedupeOff
  // carries the reason out to the caller.
  const { model, dedupeOff } = newClaims.chooseModel("全部按新建卡落库", input.resolveModel);
  // Cards of this run that are not stored yet. Two alike claims in one material thus meet: the
  // first gives new-card, the second finds it here and gives append or review with that cardId.
  const planned = new Map<string, PlannedCard>();
  const noteFailedSearch = (error: unknown) =>
    log.warn({ err: errorMessage(error) }, "craft distill: claim KNN failed - degrading to new card");

  const actions: LandAction[] = [];
  for (const claim of claims) {
    // Asked before each claim, because the model calls below can take long; a throw here leaves
    // the function with no plan at all.
    input.stopIfDeleted();
    const { condensed } = claim.item;
    const embedding = model ? await embedClaim(condensed, model) : NO_CLAIM_EMBEDDING;
    const match = embedding.vector
      ? newClaims.nearestCard(embedding.vector, planned.values(), noteFailedSearch)
      : undefined;
    const passage = passageOf(claim, material);

    if (match && match.similarity >= DEDUP_REVIEW_SIMILARITY) {
      const { cardId, similarity } = match;
      // A planned card is not in the store yet, so the second lookup is needed. When both find
      // nothing, the claim goes on to become a new card instead of being lost.
      const existing = cards.getCraftCard(cardId) ?? planned.get(cardId)?.card;
      if (existing) {
        const verdict = await judgeDispute(existing.claim.condensed, condensed, input);
        // The verdict is undefined when the judge gave no usable answer, which then counts as no
        // dispute; appendNote says so in the note for the author.
        if (verdict?.dispute) stats.disputes++;
        if (similarity >= DEDUP_AUTO_SIMILARITY) {
          const teaching = newCraftTeaching(passage, appendNote(similarity, verdict));
          actions.push({ kind: "append", cardId, teaching, dispute: verdict?.dispute ?? false });
          stats.mergedAuto++;
        } else {
          const { item, category, termId, confidence } = claim;
          const newClaim = { ...passage, claim: claimOf(item), category, termId, tags: item.tags, confidence };
          actions.push({ kind: "review", review: newCraftMergeReview(newClaim, match, verdict) });
          stats.mergeReviews++;
        }
        continue;
      }
      log.warn({ cardId }, "craft distill: KNN hit card missing (deleted mid-run) - downgrading to new card");
    }

    const { category, termId, confidence, item } = claim;
    const content = { category, termId, confidence, tags: item.tags, claim: claimOf(item) };
    const card = newCraftCard(content, newCraftTeaching(passage, null), new Date().toISOString());
    // Kept with its embedding so that later claims are compared with it. An appended claim is not
    // added, so a planned card is matched by the claim that founded it.
    planned.set(card.cardId, { card, embedding });
    actions.push({ kind: "new-card", card, embedding });
    stats.newCards++;
  }
  return { actions, dedupeOff };
}

/**
 * An unspecified tier leaves originTier out altogether instead of storing the word.
 */
function passageOf({ item, anchor }: CategorisedClaim, material: Material): QuotedPassage {
  const { author, tier } = material.provenance;
  return {
    materialId: material.materialId,
    materialContentHash: material.contentHash,
    author,
    quote: item.quote,
    anchor,
    ...(tier !== "unspecified" && { originTier: tier }),
  };
}

/** Without what else the model said of it. */
const claimOf = ({ condensed, points, scenarios, counterexamples }: CraftClaim): CraftClaim => ({
  condensed,
  points,
  scenarios,
  counterexamples,
});

function appendNote(similarity: number, verdict: CraftDisputeVerdictOutput | undefined): string {
  // Three decimals: 0.91234 is shown as 0.912.
  const likeness = similarity.toFixed(3);
  if (!verdict) return `相似度 ${likeness} 自动挂候选——分歧判定不可用（LLM 失败），人审请留意语义冲突`;
  return verdict.dispute
    ? `疑似分歧（LLM 判定）：${verdict.reason}`
    : `相似度 ${likeness} 自动挂候选（LLM 判定无分歧）`;
}
