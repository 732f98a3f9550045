import {
  type CraftClaim,
  type CraftMergeReview,
  type CraftTeaching,
  type CraftTerm,
  errorMessage,
  type QuotedPassage,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import { NO_CLAIM_EMBEDDING } from "../../craft/cards/claim-vectors";
import type { CardMatch } from "../../craft/cards/find-near-cards";
import { newCraftCard, newCraftTeaching } from "../../craft/cards/new-card";
import type { Craft } from "../../craft/craft";
import { newCraftMergeReview } from "../../craft/merge-reviews";
import { DEDUP_AUTO_SIMILARITY, DEDUP_REVIEW_SIMILARITY, type PlannedCard } from "../../craft/new-claims";
import type { PassDeps } from "../pass-frame/pass-deps";
import type { ResolvedTerm } from "./find-term";

type LandAction =
  | { kind: "new-card"; planned: PlannedCard }
  /** The fallback is for a card that is deleted before its new teaching comes. */
  | { kind: "append"; cardId: string; teaching: CraftTeaching; fallback: PlannedCard }
  | { kind: "review"; review: CraftMergeReview };

/** What is stored together. */
export interface BatchPlan {
  /** By id. */
  pendingTerms: Map<string, CraftTerm>;
  /** In the order of the candidates: later ones may name cards of earlier ones. */
  actions: LandAction[];
  /** By id. */
  newCards: Map<string, PlannedCard>;
}

export const newBatch = (): BatchPlan => ({ pendingTerms: new Map(), actions: [], newCards: new Map() });

export interface ClaimComparison {
  /** Undefined when no claim can be compared. */
  model: ResolvedModel | undefined;
  /** Cards of the batches that this run has stored, by id. */
  madeCards: Map<string, PlannedCard>;
}

export interface FiledClaim {
  passage: QuotedPassage & { bookTitle: string };
  term: ResolvedTerm;
  claim: CraftClaim;
  tags: string[];
  confidence: number;
}

export interface PlacingNeeds {
  comparison: ClaimComparison;
  jobId: string;
  deps: Pick<PassDeps, "craft" | "log" | "now">;
}

/** Plans whether a claim joins a card, asks the author, or becomes a card of its own. */
export async function placeClaim(plan: BatchPlan, filed: FiledClaim, needs: PlacingNeeds): Promise<void> {
  const { passage, term, claim, tags, confidence } = filed;
  const { comparison, deps } = needs;
  const { category, termId, pendingTerm } = term;
  const { model } = comparison;
  const embedding = model
    ? await deps.craft.tessaryCraftCardRepository.embedClaimCondensed(claim.condensed, { resolveModel: () => model })
    : NO_CLAIM_EMBEDDING;
  const match = embedding.vector ? findMatch(plan, embedding.vector, needs) : undefined;
  const cardWith = (note: string | null): PlannedCard => {
    const content = { category, termId, claim, tags, confidence };
    return { card: newCraftCard(content, newCraftTeaching(passage, note), deps.now().toISOString()), embedding };
  };

  if (pendingTerm && !plan.pendingTerms.has(termId)) plan.pendingTerms.set(termId, pendingTerm);
  if (match && match.similarity >= DEDUP_AUTO_SIMILARITY) {
    const { bookTitle } = passage;
    const note = `拆书落卡：相似度 ${match.similarity.toFixed(3)} 自动挂候选（来源《${bookTitle}》拆书）`;
    const fallback = cardWith(`拆书落卡：目标卡在落库前已被删除，降级转新建卡（来源《${bookTitle}》拆书）`);
    plan.actions.push({ kind: "append", cardId: match.cardId, teaching: newCraftTeaching(passage, note), fallback });
  } else if (match && match.similarity >= DEDUP_REVIEW_SIMILARITY) {
    const newClaim = { ...passage, claim, category, termId, tags, confidence };
    plan.actions.push({ kind: "review", review: newCraftMergeReview(newClaim, match) });
  } else {
    const planned = cardWith(null);
    plan.newCards.set(planned.card.cardId, planned);
    plan.actions.push({ kind: "new-card", planned });
  }
}

/** The card that says nearly the same. One that the author has deleted meanwhile is none. */
function findMatch(
  plan: BatchPlan,
  vector: readonly number[],
  { comparison, jobId, deps: { craft, log } }: PlacingNeeds,
): CardMatch | undefined {
  const made = [...comparison.madeCards.values(), ...plan.newCards.values()];
  const match = craft.newClaims.nearestCard(vector, made, (error) =>
    log.warn({ err: errorMessage(error), jobId }, "decon p6: claim KNN failed - degrading to new card"),
  );
  if (!match || match.similarity < DEDUP_REVIEW_SIMILARITY) return undefined;
  const { cardId } = match;
  if (plan.newCards.has(cardId) || craft.tessaryCraftCardRepository.getCraftCardRow(cardId)) return match;
  log.warn({ jobId, cardId }, "decon p6: KNN hit card missing (deleted mid-run) - downgrading to new card");
  return undefined;
}

/** Stores the whole batch and answers what it has become, or throws and leaves everything as it was. */
export function landBatch(
  { newClaims, tessaryCraftCardRepository: cards }: Pick<Craft, "newClaims" | "tessaryCraftCardRepository">,
  { pendingTerms, actions }: BatchPlan,
) {
  return newClaims.landClaims([...pendingTerms.values()], ({ insertCard, insertReview }) => {
    const counted = { appended: 0, mergeReviews: 0, newCards: 0, appendTargetGone: 0 };
    for (const action of actions) {
      if (action.kind === "review") {
        insertReview(action.review);
        counted.mergeReviews += 1;
      } else if (action.kind === "new-card") {
        insertCard(action.planned);
        counted.newCards += 1;
      } else if (!cards.getCraftCardRow(action.cardId)) {
        insertCard(action.fallback);
        counted.newCards += 1;
        counted.appendTargetGone += 1;
      } else {
        const appended = cards.appendCraftTeaching(action.cardId, action.teaching);
        if (!appended.ok) throw new Error(`p6 讲法挂载失败（${action.cardId}: ${appended.error}）——该批回滚`);
        counted.appended += 1;
      }
    }
    return counted;
  });
}
