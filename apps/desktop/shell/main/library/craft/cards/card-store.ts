import {
  type CraftCard,
  type CraftCardPatch,
  type CraftCardReviewInput,
  type CraftTeaching,
  type CraftTeachingRank,
  craftCardCategorySchema,
  craftCardSchema,
  isWrittenText,
  parseJson,
  recordOf,
  withoutWhiteSpace,
} from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { deleteCraftEntry } from "../craft-entries";
import { cardCraftId, writeCardEntry } from "./card-entry";
import { createCardList } from "./card-list";
import { type CraftCardRow, insertCardRow, readCardRow, readCardRowsTaughtBy, updateCardRow } from "./card-row";
import {
  type ClaimEmbedding,
  type ClaimVectorsNeeds,
  createClaimVectors,
  NO_CLAIM_EMBEDDING,
  resolvePrevailingCraftVectorModel,
} from "./claim-vectors";
import { createCardSweep } from "./reindex-all-cards";

export type CardRefusal = "not-found" | "invalid-input" | "invalid-state" | "rejected-card";

/** `card` is the card as it is stored now. */
export type CardMutation = { ok: true; card: CraftCard } | { ok: false; error: CardRefusal };

export type CraftCardStore = ReturnType<typeof createCraftCardStore>;

/**
 * The cards of the craft. A card stands in the craft search if and only if the author has verified it; every writer here
 * keeps to that. What only touches the database is synchronous, so that a landing of many cards can be one transaction.
 */
export function createCraftCardStore(needs: ClaimVectorsNeeds) {
  const { database } = needs;
  const claimVectors = createClaimVectors(needs);
  const { embedClaimCondensed, replaceClaimVector, deleteClaimVector } = claimVectors;

  const getCraftCardRow = (cardId: string): CraftCardRow | null => readCardRow(database.getDb(), cardId);

  const rewriteEntry = (db: Database, row: CraftCardRow) => {
    const { cardId, category, status } = row.card;
    if (status !== "verified") return deleteCraftEntry(db, cardCraftId(cardId));
    writeCardEntry(db, row);
    claimVectors.fileClaimVectorUnder(db, cardId, category);
  };

  const store = (db: Database, row: CraftCardRow): CardMutation => {
    updateCardRow(db, row);
    rewriteEntry(db, row);
    return { ok: true, card: row.card };
  };

  const insertCraftCardRowSync = (card: CraftCard, embedding: ClaimEmbedding): void =>
    database.transaction((db) => {
      const row = { card, ...replaceClaimVector(db, card, embedding) };
      insertCardRow(db, row);
      rewriteEntry(db, row);
    });

  return {
    getCraftCardRow,
    getCraftCard: (cardId: string): CraftCard | null => getCraftCardRow(cardId)?.card ?? null,
    listCraftCards: createCardList(database),
    embedClaimCondensed,
    resolvePrevailingCraftVectorModel,
    reindexAllCards: createCardSweep(needs, { claimVectors, rewriteEntry }),

    /** Throws when there is a card of this id. */
    insertCraftCardRowSync,

    async insertCraftCard(card: CraftCard): Promise<CraftCard> {
      insertCraftCardRowSync(card, await embedClaimCondensed(card.claim.condensed));
      return card;
    },

    /**
     * A card with a new teaching waits for the author again, even a rejected one. What it has from an earlier version of the
     * material only moves to its new place.
     */
    appendCraftTeaching: (cardId: string, teaching: CraftTeaching): CardMutation =>
      database.transaction((db) => {
        const row = readCardRow(db, cardId);
        if (!row) return refuse("not-found");
        const { card } = row;
        const known = card.teachings.find((other) => isSameQuote(other, teaching));
        if (known?.teachingId === teaching.teachingId) return { ok: true, card };
        if (known) {
          const moved = { ...teaching, rank: known.rank, note: known.note };
          const teachings = card.teachings.map((other) => (other === known ? moved : other));
          const { data } = craftCardSchema.safeParse({ ...card, teachings, updatedAt: new Date().toISOString() });
          return data ? store(db, { ...row, card: data }) : refuse("invalid-input");
        }
        const taught = waitingForReview({ ...card, teachings: [...card.teachings, teaching] });
        return taught ? store(db, { ...row, card: taught }) : refuse("invalid-input");
      }),

    /** Its teachings contradict each other. That alone does not send the card back to the author's review. */
    markCraftCardDisputed(cardId: string): void {
      database
        .getDb()
        .prepare("UPDATE tessary_craft_card SET dispute = 1, updated_at = ? WHERE card_id = ?")
        .run(new Date().toISOString(), cardId);
    },

    /** Every edit sends the card back to the author's review, even one that changes nothing. */
    async patchCraftCard(cardId: string, patch: CraftCardPatch): Promise<CardMutation> {
      const patched = (db: Database): { row: CraftCardRow; card: CraftCard } | CardRefusal => {
        const row = readCardRow(db, cardId);
        if (!row) return "not-found";
        if (row.card.status === "rejected") return "rejected-card";
        const card = patchedCard(db, row.card, patch);
        return card ? { row, card } : "invalid-input";
      };

      const planned = patched(database.getDb());
      if (typeof planned === "string") return refuse(planned);
      const { condensed } = planned.card.claim;
      const embedding =
        condensed === planned.row.card.claim.condensed ? NO_CLAIM_EMBEDDING : await embedClaimCondensed(condensed);

      return database.transaction((db) => {
        // The card may have changed during the call.
        const current = patched(db);
        if (typeof current === "string") return refuse(current);
        const { row, card } = current;
        const isSameClaim = card.claim.condensed === row.card.claim.condensed;
        return store(db, { ...row, card, ...(isSameClaim ? {} : replaceClaimVector(db, card, embedding)) });
      });
    },

    async reviewCraftCard(
      cardId: string,
      action: NonNullable<CraftCardReviewInput["action"]>,
      { rejectReason = null }: { rejectReason?: string | null } = {},
    ): Promise<CardMutation> {
      const row = getCraftCardRow(cardId);
      if (!row) return refuse("not-found");
      if (!isReviewable(row.card, action)) return refuse("invalid-state");
      const { condensed } = row.card.claim;
      const needsVector = action === "verify" && row.claimModel === null;
      const embedding = needsVector ? await embedClaimCondensed(condensed) : NO_CLAIM_EMBEDDING;

      return database.transaction((db) => {
        const current = readCardRow(db, cardId);
        if (!current) return refuse("not-found");
        if (!isReviewable(current.card, action)) return refuse("invalid-state");
        const isForThisClaim = current.claimModel === null && current.card.claim.condensed === condensed;
        return store(db, {
          ...current,
          ...(embedding.vector && isForThisClaim ? replaceClaimVector(db, current.card, embedding) : {}),
          card: {
            ...current.card,
            ...(action === "verify" && { teachings: current.card.teachings.map(asChecked) }),
            status: REVIEWED[action],
            rejectReason: action === "reject" ? rejectReason : null,
            updatedAt: new Date().toISOString(),
          },
        });
      });
    },

    /** Says what the author thinks of one source; the card itself stays as it was reviewed. */
    updateCraftTeachingRank: (
      cardId: string,
      teachingId: string,
      rank: CraftTeachingRank,
      note?: string,
    ): CardMutation =>
      database.transaction((db) => {
        const row = readCardRow(db, cardId);
        if (!row?.card.teachings.some((teaching) => teaching.teachingId === teachingId)) return refuse("not-found");
        const teachings = row.card.teachings.map((teaching) =>
          teaching.teachingId === teachingId ? { ...teaching, rank, note: note ?? teaching.note } : teaching,
        );
        const { data: card } = craftCardSchema.safeParse({ ...row.card, teachings });
        if (!card) return refuse("invalid-input");
        updateCardRow(db, { ...row, card });
        return { ok: true, card };
      }),

    /** Of cards in any status. */
    listCraftTeachingIdsByMaterial: (materialId: string): string[] =>
      // Thousands of cards that had to pass their schema would keep the window waiting.
      database
        .getDb()
        .prepare<[string], string>(
          `SELECT teaching.value ->> 'teachingId'
           FROM tessary_craft_card, json_each(iif(json_valid(teachings_json), teachings_json, '[]')) AS teaching
           WHERE teaching.type = 'object' AND teaching.value ->> 'materialId' = ?`,
        )
        .pluck()
        .all(materialId),

    /**
     * Asks for another look at what the material teaches, except where its text still says it. Without a text, as of a
     * deleted material, that is all.
     */
    markCraftTeachingsStaleByMaterial: (materialId: string, text = ""): void =>
      database.transaction((db) => {
        const rows = readCardRowsTaughtBy(db, materialId);
        if (rows.length === 0) return;
        const updatedAt = new Date().toISOString();
        const said = withoutWhiteSpace(text);
        const renewed = (teaching: CraftTeaching): CraftTeaching => {
          const stale = said === "" || !said.includes(withoutWhiteSpace(teaching.quote));
          return teaching.materialId !== materialId || teaching.stale === stale ? teaching : { ...teaching, stale };
        };
        for (const row of rows) {
          const teachings = row.card.teachings.map(renewed);
          const isChanged = teachings.some((teaching, at) => teaching !== row.card.teachings[at]);
          if (isChanged) updateCardRow(db, { ...row, card: { ...row.card, teachings, updatedAt } });
        }
      }),

    deleteCraftCardRow: (cardId: string): void =>
      database.transaction((db) => {
        deleteCraftEntry(db, cardCraftId(cardId));
        deleteClaimVector(db, cardId);
        db.prepare("DELETE FROM tessary_craft_card WHERE card_id = ?").run(cardId);
      }),

    /** A text to measure the embedding model on; null while there is no card. */
    firstCraftCardCondensed(): string | null {
      const claims = database
        .getDb()
        .prepare<[], string>("SELECT claim_json FROM tessary_craft_card ORDER BY rowid LIMIT 8")
        .pluck()
        .all();
      const condensed = claims.map((claim) => recordOf(parseJson(claim))?.condensed);
      return condensed.find(isWrittenText) ?? null;
    },

    /** For a card whose term has changed. False when there is no such card. */
    rewriteCraftCardEntryRow: (cardId: string): boolean =>
      database.transaction((db) => {
        const row = readCardRow(db, cardId);
        if (row) rewriteEntry(db, row);
        return row !== null;
      }),
  };
}

type ReviewAction = NonNullable<CraftCardReviewInput["action"]>;

const REVIEWABLE: Record<ReviewAction, readonly CraftCard["status"][]> = {
  verify: ["pending_review"],
  reject: ["pending_review", "verified"],
  recover: ["rejected"],
};

/** A verified card can be checked again once its sources have changed. */
const isReviewable = ({ status, teachings }: CraftCard, action: ReviewAction): boolean =>
  REVIEWABLE[action].includes(status) ||
  (action === "verify" && status === "verified" && teachings.some(({ stale }) => stale));

const asChecked = (teaching: CraftTeaching): CraftTeaching => ({ ...teaching, stale: false });

const isSameQuote = (one: CraftTeaching, other: CraftTeaching): boolean =>
  one.materialId === other.materialId && withoutWhiteSpace(one.quote) === withoutWhiteSpace(other.quote);

const REVIEWED: Record<ReviewAction, CraftCard["status"]> = {
  verify: "verified",
  reject: "rejected",
  recover: "pending_review",
};

const refuse = (error: CardRefusal) => ({ ok: false as const, error });

/** Undefined when what has been changed makes no valid card. */
function waitingForReview(card: CraftCard): CraftCard | undefined {
  const updatedAt = new Date().toISOString();
  return craftCardSchema.safeParse({ ...card, status: "pending_review", rejectReason: null, updatedAt }).data;
}

/** Undefined when the patch makes no valid card of it, or names a term that there is not. */
function patchedCard(db: Database, card: CraftCard, { claim, ...patch }: CraftCardPatch): CraftCard | undefined {
  const { termId = card.termId, title = card.title, tags = card.tags, dispute = card.dispute } = patch;
  const category = termId === card.termId ? card.category : lookupTermCategory(db, termId);
  if (!category) return undefined;
  const { condensed, points, scenarios, counterexamples } = card.claim;
  return waitingForReview({
    ...card,
    category,
    termId,
    title,
    tags,
    dispute,
    claim: {
      condensed: claim?.condensed ?? condensed,
      points: claim?.points ?? points,
      scenarios: claim?.scenarios ?? scenarios,
      counterexamples: claim?.counterexamples ?? counterexamples,
    },
  });
}

function lookupTermCategory(db: Database, termId: string) {
  const category = db.prepare("SELECT category FROM tessary_craft_term WHERE term_id = ?").pluck().get(termId);
  return craftCardCategorySchema.safeParse(category).data;
}
