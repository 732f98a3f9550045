/*
 * Stores claims that resemble an existing card until the author decides, and carries that decision
 * out. A review is built from a claim and its nearest match, inserted as JSON columns, and checked
 * against the schema whenever it is read back. A null resolution marks it as open, and it is
 * written once. A decision first gets any vector it needs, then changes the cards and closes the
 * review in one transaction; a refusal inside is thrown so that the card change is undone, and
 * turned into a plain reply outside.
 */
import { randomBytes } from "node:crypto";
import {
  type CraftCard,
  type CraftDisputeVerdictOutput,
  type CraftMergeReview,
  type CraftMergeReviewResolution,
  type CraftTeaching,
  craftMergeReviewSchema,
  parseJson,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { CardRefusal, CraftCardStore } from "./cards/card-store";
import { NO_CLAIM_EMBEDDING } from "./cards/claim-vectors";
import { type CardMatch, toUnitInterval } from "./cards/find-near-cards";

/** What the author's decision does to the cards. */
export type MergeCardAction =
  | { kind: "merge"; existingCardId: string; teaching: CraftTeaching }
  | { kind: "independent"; card: CraftCard }
  | { kind: "dismiss" };

export interface CraftMergeReviewsNeeds {
  database: StoryDatabase;
  /**
   * The embedding is awaited before the transaction. The other two run inside it and have to
   * finish synchronously.
   */
  cards: Pick<CraftCardStore, "appendCraftTeaching" | "embedClaimCondensed" | "insertCraftCardRowSync">;
}

/**
 * A row as SQLite gives it: newClaim, disputeHint and resolution are still JSON text, which
 * reviewOf parses.
 */
interface StoredReview {
  reviewId: string;
  newClaim: string;
  existingCardId: string;
  similarity: number;
  disputeHint: string | null;
  resolution: string | null;
  createdAt: string;
}

/**
 * The aliases must match the field names of StoredReview, since reviewOf passes the plain columns
 * on by name. Callers append their own WHERE and ORDER BY.
 */
const SELECT = `SELECT review_id AS reviewId, new_claim_json AS newClaim, existing_card_id AS existingCardId, similarity,
    dispute_hint_json AS disputeHint, resolution_json AS resolution, created_at AS createdAt
  FROM tessary_craft_merge_review`;

/** Takes back what the transaction has written, and carries the reason out of it. */
class MergeResolveAbort extends Error {
  override name = "MergeResolveAbort";
  constructor(readonly code: CardRefusal) {
    super(`merge review not resolved: ${code}`);
  }
}

export type CraftMergeReviews = ReturnType<typeof createCraftMergeReviews>;

/** New claims that are close to a card, but not close enough to join it without the author. Each is decided once. */
export function createCraftMergeReviews({ database, cards }: CraftMergeReviewsNeeds) {
  // Reads and writes in one transaction, so two decisions cannot both find the review open. It
  // also runs inside the transaction of runCraftMergeResolveTransaction. There a refusal is a mere
  // return value and undoes nothing by itself, so that caller has to throw.
  const markCraftMergeReviewResolved = (
    reviewId: string,
    resolution: CraftMergeReviewResolution,
  ): { ok: true } | { ok: false; error: "not-found" | "invalid-state" } =>
    database.transaction((db) => {
      const stored = db
        .prepare<[string], string | null>("SELECT resolution_json FROM tessary_craft_merge_review WHERE review_id = ?")
        .pluck()
        .get(reviewId);
      // With pluck, undefined means that there is no such row, while null is the empty column of
      // an open review.
      if (stored === undefined) return { ok: false, error: "not-found" };
      if (stored !== null) return { ok: false, error: "invalid-state" };
      db.prepare("UPDATE tessary_craft_merge_review SET resolution_json = ? WHERE review_id = ?").run(
        JSON.stringify(resolution),
        reviewId,
      );
      return { ok: true };
    });

  return {
    markCraftMergeReviewResolved,

    /** Throws when there is a review of this id. */
    insertCraftMergeReview(review: CraftMergeReview): void {
      const { reviewId, newClaim, existingCardId, similarity, disputeHint, resolution, createdAt } = review;
      // A missing resolution must be stored as SQL NULL, not as the JSON text "null": open reviews
      // are found by IS NULL, and the text would count as decided.
      database
        .getDb()
        .prepare(
          `INSERT INTO tessary_craft_merge_review (review_id, new_claim_json, existing_card_id, similarity,
             dispute_hint_json, resolution_json, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          reviewId,
          JSON.stringify(newClaim),
          existingCardId,
          similarity,
          disputeHint ? JSON.stringify(disputeHint) : null,
          resolution && JSON.stringify(resolution),
          createdAt,
        );
    },

    /** The oldest first. */
    listCraftMergeReviews({ includeResolved = false }: { includeResolved?: boolean } = {}): CraftMergeReview[] {
      const open = includeResolved ? "" : "WHERE resolution_json IS NULL";
      // The rowid settles the order of reviews created at the same moment.
      const stored = database.getDb().prepare<[], StoredReview>(`${SELECT} ${open} ORDER BY created_at, rowid`).all();
      // A row that no longer fits the schema is left out, so one damaged review does not hide the
      // others.
      return stored.flatMap((row) => reviewOf(row) ?? []);
    },

    /** What this version of a material has given to decide about, whatever the author has decided. */
    listReviewedQuotes: (materialId: string, materialContentHash: string): string[] =>
      database
        .getDb()
        .prepare<[string, string], string>(
          `SELECT claim ->> 'quote' FROM (
             SELECT iif(json_valid(new_claim_json), new_claim_json, '{}') AS claim FROM tessary_craft_merge_review)
           WHERE claim ->> 'materialId' = ? AND claim ->> 'materialContentHash' = ? AND claim ->> 'quote' IS NOT NULL`,
        )
        .pluck()
        .all(materialId, materialContentHash),

    // Answers null for an unknown id and also for a stored review that cannot be read, so null
    // does not prove that the id is free.
    getCraftMergeReview(reviewId: string): CraftMergeReview | null {
      const stored = database.getDb().prepare<[string], StoredReview>(`${SELECT} WHERE review_id = ?`).get(reviewId);
      return (stored && reviewOf(stored)) ?? null;
    },

    /** The cards change and the review is closed, or neither. Of two decisions on one review the second does nothing. */
    async runCraftMergeResolveTransaction(
      action: MergeCardAction,
      reviewId: string,
      resolution: CraftMergeReviewResolution,
    ): Promise<{ ok: true; card?: CraftCard } | { ok: false; error: CardRefusal }> {
      // Has to happen before the transaction, whose callback is synchronous and cannot wait.
      // Another decision may close the review meanwhile, which is why its state is checked inside
      // the transaction. A merge or dismissal needs no new vector, because the claim text of a
      // card stays as it is.
      const embedding =
        action.kind === "independent"
          ? await cards.embedClaimCondensed(action.card.claim.condensed)
          : NO_CLAIM_EMBEDDING;

      // Must run inside the transaction. A refused teaching is thrown, not returned, since a
      // normal return would let the transaction commit and close the review. Dismissing gives
      // undefined, as no card changes.
      const changeCards = (): CraftCard | undefined => {
        if (action.kind === "dismiss") return undefined;
        if (action.kind === "independent") {
          cards.insertCraftCardRowSync(action.card, embedding);
          return action.card;
        }
        const appended = cards.appendCraftTeaching(action.existingCardId, action.teaching);
        if (!appended.ok) throw new MergeResolveAbort(appended.error);
        return appended.card;
      };

      try {
        return database.transaction(() => {
          const card = changeCards();
          // Comes after the card change, yet still guards it. If a merge has closed the review
          // while an independent card waited for its vector, the card is inserted here, the mark
          // answers invalid-state, and the throw removes the card again.
          const marked = markCraftMergeReviewResolved(reviewId, resolution);
          if (!marked.ok) throw new MergeResolveAbort(marked.error);
          return { ok: true, ...(card && { card }) };
        });
      } catch (error) {
        // By now the transaction is rolled back. Expected refusals become a reply with their code,
        // while other errors, such as a card id that is already taken, go on to the caller.
        if (error instanceof MergeResolveAbort) return { ok: false, error: error.code };
        throw error;
      }
    },
  };
}

/** Without a verdict nobody has looked whether the two contradict each other. */
export function newCraftMergeReview(
  newClaim: CraftMergeReview["newClaim"],
  { cardId, similarity }: CardMatch,
  verdict?: CraftDisputeVerdictOutput,
): CraftMergeReview {
  // Builds the review without storing it; insertCraftMergeReview does that. Six random bytes give
  // an id of mrev- and 12 hex digits. The similarity is brought into the unit interval, and the
  // hint is left out altogether when there is no verdict.
  return {
    reviewId: `mrev-${randomBytes(6).toString("hex")}`,
    newClaim,
    existingCardId: cardId,
    similarity: toUnitInterval(similarity),
    ...(verdict && { disputeHint: verdict }),
    resolution: null,
    createdAt: new Date().toISOString(),
  };
}

/**
 * Treats stored JSON as unchecked input: safeParse does not throw on a mismatch but leaves data
 * undefined, which the list skips and the single lookup turns into null.
 */
function reviewOf({ newClaim, disputeHint, resolution, ...stored }: StoredReview): CraftMergeReview | undefined {
  return craftMergeReviewSchema.safeParse({
    ...stored,
    newClaim: parseJson(newClaim),
    // Without a hint nobody has judged; a negative one would say that the claims agree.
    ...(disputeHint !== null && { disputeHint: parseJson(disputeHint) }),
    resolution: resolution === null ? null : parseJson(resolution),
  }).data;
}
