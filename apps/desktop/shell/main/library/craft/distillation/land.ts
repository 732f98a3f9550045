/*
 * Turns a finished plan into stored cards, teachings and reviews, and sums the run up in a ledger
 * marked done. The ledger with its notes and rest is worked out first; then, inside one landClaims
 * callback, old teachings are marked stale, the planned actions are carried out in order and the
 * ledger is written last. Portions left unread and claims left without a category go into the
 * rest, where a later run can take them up.
 */
import { type CraftClaim, type CraftDistillLedger, type CraftDistillRest, cutText } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import type { Craft } from "../craft";
import type { CategorisedClaims } from "./categorise";
import type { ExtractedClaims, UnreadPortion } from "./extract-claims";
import type { LandAction, LandingPlan } from "./plan-landing";

export interface LandingInput
  extends LandingPlan,
    Pick<CategorisedClaims, "proposedTerms" | "dropped">,
    Pick<ExtractedClaims, "unread"> {
  run: CraftDistillLedger;
  /** Of what an earlier run has landed, the rest needs another look. */
  derivedText: string;
}

export interface LandingNeeds {
  craft: Pick<Craft, "tessaryCraftCardRepository" | "tessaryCraftTermRepository" | "newClaims" | "distillLedgers">;
  database: StoryDatabase;
}

/** Stores all that the run has planned and closes its ledger, or throws and leaves everything as it was. */
export function land(
  { run, derivedText, unread, proposedTerms, dropped, actions, dedupeOff }: LandingInput,
  { craft }: Pick<LandingNeeds, "craft">,
): CraftDistillLedger {
  const { tessaryCraftCardRepository: cards, newClaims, distillLedgers } = craft;
  // These end up in `error` although the status is done; with nothing to tell, it is null.
  const notes = [...unreadNote(unread), ...droppedNote(dropped), ...(dedupeOff ? [dedupeOff] : [])];
  const ledger: CraftDistillLedger = {
    ...run,
    status: "done",
    phase: null,
    error: notes.join("；") || null,
    distilledAt: new Date().toISOString(),
    rest: restOf({ run, unread, dropped }),
  };

  return newClaims.landClaims(proposedTerms, ({ insertCard, insertReview }) => {
    const carryOut = (action: LandAction) => {
      switch (action.kind) {
        case "new-card":
          return insertCard(action);
        case "append": {
          const { cardId, teaching, dispute } = action;
          const appended = cards.appendCraftTeaching(cardId, teaching);
          // appendCraftTeaching reports a failure as a value; without the throw the ledger would
          // be closed as done with a teaching missing.
          if (!appended.ok) throw new Error(`讲法挂载失败（${cardId}: ${appended.error}）——整体回滚`);
          if (dispute) cards.markCraftCardDisputed(cardId);
          return;
        }
        case "review":
          insertReview(action.review);
      }
    };

    // Comes before the actions, so the teachings this run adds cannot be marked along with the old
    // ones.
    cards.markCraftTeachingsStaleByMaterial(run.materialId, derivedText);
    actions.forEach(carryOut);
    distillLedgers.upsertCraftDistillLedger(ledger);
    return ledger;
  });
}

/**
 * A ledger with a rest passes the hash gate even when the texts are unchanged. Carried claims are
 * counted again when extractClaims takes them up, hence the subtraction: 12 claims with 2 dropped
 * are kept as 10.
 */
function restOf({
  run: { stats },
  unread,
  dropped,
}: Pick<LandingInput, "run" | "unread" | "dropped">): CraftDistillRest | undefined {
  if (unread.length + dropped.length === 0) return undefined;
  return {
    portions: unread,
    claims: dropped,
    stats: {
      ...stats,
      claims: stats.claims - dropped.length,
      anchored: stats.anchored - dropped.length,
      droppedNoCategory: 0,
    },
  };
}

const unreadNote = (unread: readonly UnreadPortion[]): string[] => {
  const beginnings = named(unread.map(({ beginning }) => beginning));
  return unread.length === 0
    ? []
    : [`有 ${unread.length} 段正文，模型两次都没有给出能读的回答，没有成卡（开头是：${beginnings}）——重蒸时只补这几段`];
};

const droppedNote = (dropped: readonly CraftClaim[]): string[] => {
  const beginnings = named(dropped.map(({ condensed }) => cutText(condensed, 20, "")));
  return dropped.length === 0 ? [] : [`${dropped.length} 条主张归类失败已丢弃（${beginnings}）——词表校准后可重蒸找回`];
};

const MOST_NAMED = 5;

/**
 * Seven beginnings give the first five and 等; exactly five give no 等.
 */
const named = (beginnings: readonly string[]): string =>
  beginnings.slice(0, MOST_NAMED).join(" / ") + (beginnings.length > MOST_NAMED ? " 等" : "");
