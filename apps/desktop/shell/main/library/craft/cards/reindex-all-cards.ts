/*
 * Renews the claim vectors of cards one after another. The ids are listed up front; for each card
 * the claim is read, embedded outside any transaction, then written inside one that reads the row
 * again, so that an edit made during the slow call is noticed. Row, vector and search entry are
 * written in that same transaction.
 */
import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { type CraftCardRow, readCardRow, updateCardRow } from "./card-row";
import type { ClaimVectorsNeeds, createClaimVectors } from "./claim-vectors";

export interface CardSweepParts {
  claimVectors: Pick<ReturnType<typeof createClaimVectors>, "embedClaimCondensed" | "replaceClaimVector">;
  rewriteEntry(db: Database, row: CraftCardRow): void;
}

export function createCardSweep(
  { database, resolveEmbeddingModel, log }: ClaimVectorsNeeds,
  { claimVectors: { embedClaimCondensed, replaceClaimVector }, rewriteEntry }: CardSweepParts,
) {
  /** Answers whether the card has a vector now. */
  const renewCard = async (cardId: string, resolveModel: () => ResolvedModel | undefined): Promise<boolean> => {
    const condensed = readCardRow(database.getDb(), cardId)?.card.claim.condensed;
    if (condensed === undefined) return false;
    const embedding = await embedClaimCondensed(condensed, { force: true, resolveModel });
    const renewed = database.transaction((db) => {
      const row = readCardRow(db, cardId);
      // Deleted during the call: false, so the card is not counted and not tried again.
      if (!row) return false;
      // The author has rewritten the claim during the call.
      if (row.card.claim.condensed !== condensed) return undefined;
      // Without the vector extension the empty object leaves the row's fields as they are, and the
      // card does not count as written.
      const claim = database.isSqliteVecAvailable() ? replaceClaimVector(db, row.card, embedding) : {};
      const changed = { ...row, ...claim };
      updateCardRow(db, changed);
      rewriteEntry(db, changed);
      return "claimModel" in claim && claim.claimModel !== null;
    });
    // Only undefined starts another round, with the new text; ?? lets false through.
    return renewed ?? renewCard(cardId, resolveModel);
  };

  /**
   * Makes the vectors of all cards anew, whatever their status, with the model that a rebuild has chosen. Answers how many
   * were written. A card that fails does not stop the others.
   */
  return async function reindexAllCards(
    resolveModel = resolveEmbeddingModel,
    { missingOnly = false } = {},
  ): Promise<number> {
    let written = 0;
    // With no model to resolve, no card is touched and the answer is 0.
    for (const cardId of resolveModel() ? listCardIds(missingOnly) : []) {
      try {
        if (await renewCard(cardId, resolveModel)) written += 1;
      } catch (error) {
        log.warn({ cardId, err: errorMessage(error) }, "craft card: claim vector not renewed - continuing");
      }
    }
    return written;
  };

  function listCardIds(missingOnly: boolean): string[] {
    try {
      return database
        .getDb()
        .prepare<[], string>(
          `SELECT card_id FROM tessary_craft_card ${missingOnly ? "WHERE claim_model IS NULL" : ""} ORDER BY rowid`,
        )
        .pluck()
        .all();
    } catch (error) {
      // A failed listing ends as an empty sweep, so the caller gets 0 instead of a rejection.
      log.warn({ err: errorMessage(error) }, "craft card: cards could not be listed - claim vectors not renewed");
      return [];
    }
  }
}
