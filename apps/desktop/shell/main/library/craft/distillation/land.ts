import type { CraftCardCategory, CraftDistillLedger } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { NO_CLAIM_EMBEDDING, resolvePrevailingCraftVectorModel } from "../cards/claim-vectors";
import type { Craft } from "../craft";
import type { CategorisedClaims } from "./categorise";
import type { LandAction, LandingPlan } from "./plan-landing";

export interface LandingInput extends LandingPlan, Pick<CategorisedClaims, "proposedTerms" | "dropped"> {
  run: CraftDistillLedger;
  /** What an earlier run has landed needs another look. */
  isRedistilled: boolean;
}

export interface LandingNeeds {
  craft: Pick<Craft, "tessaryCraftCardRepository" | "tessaryCraftTermRepository" | "mergeReviews" | "distillLedgers">;
  database: StoryDatabase;
}

/** Stores all that the run has planned and closes its ledger, or throws and leaves everything as it was. */
export function land(
  { run, isRedistilled, proposedTerms, dropped, actions, dedupeOff }: LandingInput,
  { craft, database }: LandingNeeds,
): CraftDistillLedger {
  const { tessaryCraftCardRepository: cards, tessaryCraftTermRepository: terms, mergeReviews, distillLedgers } = craft;
  const notes = [...droppedNote(dropped), ...(dedupeOff ? [dedupeOff] : [])];
  const ledger: CraftDistillLedger = {
    ...run,
    status: "done",
    phase: null,
    error: notes.join("；") || null,
    distilledAt: new Date().toISOString(),
  };

  return database.transaction((db) => {
    const landedTerms = new Map(proposedTerms.map((term) => [term.termId, terms.landProposedTerm(term)]));
    /** The author may have merged the term during the run. */
    const underLiveTerm = <Filed extends { category: CraftCardCategory; termId: string }>(filed: Filed): Filed => {
      const live = landedTerms.get(filed.termId) ?? terms.resolveTermTombstone(filed.termId);
      return live ? { ...filed, category: live.category, termId: live.termId } : filed;
    };

    const carryOut = (action: LandAction) => {
      switch (action.kind) {
        case "new-card": {
          // Vectors of another model may have moved in during the run; the next rebuild makes this one.
          const prevailing = resolvePrevailingCraftVectorModel(db);
          const isComparable = prevailing === null || prevailing === action.embedding.modelId;
          cards.insertCraftCardRowSync(
            underLiveTerm(action.card),
            isComparable ? action.embedding : NO_CLAIM_EMBEDDING,
          );
          return;
        }
        case "append": {
          const { cardId, teaching, dispute } = action;
          const appended = cards.appendCraftTeaching(cardId, teaching);
          if (!appended.ok) throw new Error(`讲法挂载失败（${cardId}: ${appended.error}）——整体回滚`);
          if (dispute) cards.markCraftCardDisputed(cardId);
          return;
        }
        case "review":
          mergeReviews.insertCraftMergeReview({ ...action.review, newClaim: underLiveTerm(action.review.newClaim) });
      }
    };

    if (isRedistilled) cards.markCraftTeachingsStaleByMaterial(run.materialId);
    actions.forEach(carryOut);
    distillLedgers.upsertCraftDistillLedger(ledger);
    return ledger;
  });
}

const NAMED_DROPPED_CLAIMS = 5;

function droppedNote(dropped: readonly string[]): string[] {
  if (dropped.length === 0) return [];
  const named = dropped.slice(0, NAMED_DROPPED_CLAIMS).join(" / ");
  const list = dropped.length > NAMED_DROPPED_CLAIMS ? `${named} 等` : named;
  return [`${dropped.length} 条主张归类失败已丢弃（${list}）——词表校准后可重蒸找回`];
}
