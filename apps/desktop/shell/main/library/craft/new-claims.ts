import type {
  CraftCard,
  CraftCardCategory,
  CraftMergeReview,
  CraftTerm,
  ResolvedModel,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { CraftCardStore } from "./cards/card-store";
import {
  type ClaimEmbedding,
  getCurrentCraftVecDim,
  NO_CLAIM_EMBEDDING,
  resolvePrevailingCraftVectorModel,
} from "./cards/claim-vectors";
import { type CardMatch, cosineSimilarity, knnClaimSimilarities } from "./cards/find-near-cards";
import type { CraftMergeReviews } from "./merge-reviews";
import type { CraftTerms } from "./terms";

/** From here on a claim joins the card without being asked about. */
export const DEDUP_AUTO_SIMILARITY = 0.98;
/** From here on the author decides. */
export const DEDUP_REVIEW_SIMILARITY = 0.85;

/** A card that is stored only when its run lands. */
export interface PlannedCard {
  card: CraftCard;
  embedding: ClaimEmbedding;
}

export type NewClaims = ReturnType<typeof createNewClaims>;

export interface NewClaimsNeeds {
  database: StoryDatabase;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  cards: Pick<CraftCardStore, "insertCraftCardRowSync">;
  terms: Pick<CraftTerms, "landProposedTerm" | "resolveTermTombstone">;
  mergeReviews: Pick<CraftMergeReviews, "insertCraftMergeReview">;
}

/** How claims that a model has drawn from a text find their place among the cards. */
export function createNewClaims({ database, resolveEmbeddingModel, cards, terms, mergeReviews }: NewClaimsNeeds) {
  return {
    /** The model by which a run compares its claims, or why it cannot. `allNew` tells the author what happens then. */
    chooseModel(
      allNew: string,
      resolveModel = resolveEmbeddingModel,
    ): { model: ResolvedModel; dedupeOff?: undefined } | { model?: undefined; dedupeOff: string } {
      const model = resolveModel();
      if (!model) return { dedupeOff: `去重不可用（未配置 embedding 模型）——${allNew}，人审时请留意重复主张` };
      const db = database.getDb();
      if (!database.isSqliteVecAvailable() || getCurrentCraftVecDim(db) === null) {
        return {
          dedupeOff: `去重不可用（sqlite-vec 未加载或向量表维度未知）——${allNew}，人审时请留意重复主张`,
        };
      }
      const prevailing = resolvePrevailingCraftVectorModel(db);
      return prevailing !== null && prevailing !== model.modelId
        ? { dedupeOff: `去重不可用（向量模型与存量不一致——请先运行 craft 索引重建迁移）——${allNew}` }
        : { model };
    },

    /** Among the cards that the run has planned, then among all that are stored. Of equals the first one stays. */
    nearestCard(
      vector: readonly number[],
      planned: Iterable<PlannedCard>,
      noteFailedSearch: (error: unknown) => void,
    ): CardMatch | undefined {
      const candidates = Array.from(planned).flatMap(({ card: { cardId }, embedding }) =>
        embedding.vector ? { cardId, similarity: cosineSimilarity(embedding.vector, vector) } : [],
      );
      try {
        candidates.push(...knnClaimSimilarities(database.getDb(), vector));
      } catch (error) {
        noteFailedSearch(error);
      }
      return candidates.reduce<CardMatch | undefined>(
        (best, candidate) => (best && best.similarity >= candidate.similarity ? best : candidate),
        undefined,
      );
    },

    /** Stores all that `carryOut` lands, under the terms as they are by then, or throws and leaves everything as it was. */
    landClaims<Result>(
      proposedTerms: readonly CraftTerm[],
      carryOut: (landing: {
        insertCard(planned: PlannedCard): void;
        insertReview(review: CraftMergeReview): void;
      }) => Result,
    ): Result {
      return database.transaction((db) => {
        const landedTerms = new Map(proposedTerms.map((term) => [term.termId, terms.landProposedTerm(term)]));
        /** The author may have merged the term during the run. */
        const underLiveTerm = <Filed extends { category: CraftCardCategory; termId: string }>(filed: Filed): Filed => {
          const live = landedTerms.get(filed.termId) ?? terms.resolveTermTombstone(filed.termId);
          return live ? { ...filed, category: live.category, termId: live.termId } : filed;
        };
        return carryOut({
          insertCard({ card, embedding }) {
            // Vectors of another model may have moved in during the run; the next rebuild makes this one.
            const prevailing = resolvePrevailingCraftVectorModel(db);
            const isComparable = prevailing === null || prevailing === embedding.modelId;
            cards.insertCraftCardRowSync(underLiveTerm(card), isComparable ? embedding : NO_CLAIM_EMBEDDING);
          },
          insertReview(review) {
            mergeReviews.insertCraftMergeReview({ ...review, newClaim: underLiveTerm(review.newClaim) });
          },
        });
      });
    },
  };
}
