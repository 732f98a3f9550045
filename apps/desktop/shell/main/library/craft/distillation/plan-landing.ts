import { randomBytes } from "node:crypto";
import {
  type CraftCard,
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
import type { StoryDatabase } from "../../../ground/database/connection";
import type { Logger } from "../../../ground/logging/process-logger";
import type { CraftCardStore } from "../cards/card-store";
import {
  type ClaimEmbedding,
  getCurrentCraftVecDim,
  NO_CLAIM_EMBEDDING,
  resolvePrevailingCraftVectorModel,
} from "../cards/claim-vectors";
import { newCraftCard, newCraftTeaching } from "../cards/new-card";
import type { CategorisedClaim } from "./categorise";
import { type CardMatch, cosineSimilarity, knnClaimSimilarities, toUnitInterval } from "./find-near-cards";
import { judgeDispute } from "./judge-dispute";
import type { AskModel } from "./run-end";

/** From here on a claim joins the card without being asked about. */
const DEDUP_AUTO_SIMILARITY = 0.98;
/** From here on the author decides. */
const DEDUP_REVIEW_SIMILARITY = 0.85;

/** One thing that the landing writes. */
export type LandAction =
  | { kind: "new-card"; card: CraftCard; embedding: ClaimEmbedding }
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
  database: StoryDatabase;
  resolveModel: () => ResolvedModel | undefined;
  embedClaim: EmbedClaim;
  /** Counted on. */
  stats: CraftDistillStats;
  log: Logger;
}

/** Decides for each claim whether it joins a card, asks the author or becomes a card of its own. Writes nothing. */
export async function planLanding(claims: readonly CategorisedClaim[], input: PlanningInput): Promise<LandingPlan> {
  const { material, cards, database, embedClaim, stats, log } = input;
  const model = input.resolveModel();
  const dedupeOff = whyNoDedupe(database, model);
  const planned = new Map<string, { card: CraftCard; embedding: ClaimEmbedding }>();

  const nearestCard = (vector: readonly number[]): CardMatch | undefined => {
    const candidates = [...planned.values()].flatMap(({ card: { cardId }, embedding }) =>
      embedding.vector ? { cardId, similarity: cosineSimilarity(embedding.vector, vector) } : [],
    );
    try {
      candidates.push(...knnClaimSimilarities(database.getDb(), vector));
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "craft distill: claim KNN failed - degrading to new card");
    }
    // Of equals the first one stays.
    return candidates.reduce<CardMatch | undefined>(
      (best, candidate) => (best && best.similarity >= candidate.similarity ? best : candidate),
      undefined,
    );
  };

  const actions: LandAction[] = [];
  for (const claim of claims) {
    input.stopIfDeleted();
    const { condensed } = claim.item;
    const embedding = model && !dedupeOff ? await embedClaim(condensed, model) : NO_CLAIM_EMBEDDING;
    const match = embedding.vector ? nearestCard(embedding.vector) : undefined;
    const passage = passageOf(claim, material);

    if (match && match.similarity >= DEDUP_REVIEW_SIMILARITY) {
      const { cardId, similarity } = match;
      const existing = cards.getCraftCard(cardId) ?? planned.get(cardId)?.card;
      if (existing) {
        const verdict = await judgeDispute(existing.claim.condensed, condensed, input);
        if (verdict?.dispute) stats.disputes++;
        if (similarity >= DEDUP_AUTO_SIMILARITY) {
          const teaching = newCraftTeaching(passage, appendNote(similarity, verdict));
          actions.push({ kind: "append", cardId, teaching, dispute: verdict?.dispute ?? false });
          stats.mergedAuto++;
        } else {
          actions.push({ kind: "review", review: newMergeReview(claim, passage, match, verdict) });
          stats.mergeReviews++;
        }
        continue;
      }
      log.warn({ cardId }, "craft distill: KNN hit card missing (deleted mid-run) - downgrading to new card");
    }

    const { category, termId, confidence, item } = claim;
    const content = { category, termId, confidence, tags: item.tags, claim: claimOf(item) };
    const card = newCraftCard(content, newCraftTeaching(passage, null), new Date().toISOString());
    planned.set(card.cardId, { card, embedding });
    actions.push({ kind: "new-card", card, embedding });
    stats.newCards++;
  }
  return { actions, dedupeOff };
}

function whyNoDedupe(database: StoryDatabase, model: ResolvedModel | undefined): string | undefined {
  const allNew = "全部按新建卡落库";
  if (!model) return `去重不可用（未配置 embedding 模型）——${allNew}，人审时请留意重复主张`;
  const db = database.getDb();
  if (!database.isSqliteVecAvailable() || getCurrentCraftVecDim(db) === null) {
    return `去重不可用（sqlite-vec 未加载或向量表维度未知）——${allNew}，人审时请留意重复主张`;
  }
  const prevailing = resolvePrevailingCraftVectorModel(db);
  return prevailing !== null && prevailing !== model.modelId
    ? `去重不可用（向量模型与存量不一致——请先运行 craft 索引重建迁移）——${allNew}`
    : undefined;
}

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
  const added = `相似度 ${similarity.toFixed(3)} 自动挂候选`;
  if (!verdict) return `${added}——分歧判定不可用（LLM 失败），人审请留意语义冲突`;
  return verdict.dispute ? `疑似分歧（LLM 判定）：${verdict.reason}` : `${added}（LLM 判定无分歧）`;
}

function newMergeReview(
  { item, category, termId, confidence }: CategorisedClaim,
  passage: QuotedPassage,
  { cardId, similarity }: CardMatch,
  verdict: CraftDisputeVerdictOutput | undefined,
): CraftMergeReview {
  return {
    reviewId: `mrev-${randomBytes(6).toString("hex")}`,
    newClaim: { ...passage, claim: claimOf(item), category, termId, tags: item.tags, confidence },
    existingCardId: cardId,
    similarity: toUnitInterval(similarity),
    ...(verdict && { disputeHint: verdict }),
    resolution: null,
    createdAt: new Date().toISOString(),
  };
}
