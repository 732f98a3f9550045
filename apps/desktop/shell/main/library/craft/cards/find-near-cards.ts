/*
 * Looks up the claim vectors nearest to a given one and compares pairs of vectors directly. The
 * lookup turns each distance into a similarity and holds it to 0..1, while cosineSimilarity
 * returns its value unclamped, so it can be negative.
 */
import { decodeCardCraftId } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { CRAFT_VECTORS } from "../../../ground/database/tables/craft-entries";
import { floatArrayToBuffer } from "../../../story/story-index/vector-table";

const DEDUP_KNN_K = 16;

export interface CardMatch {
  cardId: string;
  similarity: number;
}

/** The cards whose claims are closest in meaning, whatever the author thinks of them; the nearest first. */
export function knnClaimSimilarities(db: Database, vector: readonly number[]): CardMatch[] {
  return db
    .prepare<[Buffer, number], { craftId: string; distance: number }>(
      `SELECT craft_id AS craftId, distance FROM ${CRAFT_VECTORS.name}
       WHERE embedding MATCH ? AND k = ? AND vector_kind = 'claim' ORDER BY distance`,
    )
    .all(floatArrayToBuffer(vector), DEDUP_KNN_K)
    .flatMap(({ craftId, distance }) => {
      const cardId = decodeCardCraftId(craftId);
      // A distance of 0.25 gives 0.75; one of 1.3 gives -0.3, which becomes 0. Ids that decode to
      // no card drop out, so fewer than 16 matches may come back.
      return cardId === null ? [] : { cardId, similarity: toUnitInterval(1 - distance) };
    });
}

export const toUnitInterval = (similarity: number): number => Math.min(1, Math.max(0, similarity));

/** 0 when one of the vectors points nowhere. */
export function cosineSimilarity(a: readonly number[], b: readonly number[]): number {
  let dot = 0;
  let normA = 0;
  let normB = 0;
  // Stops at the shorter vector: [1, 0, 5] against [1, 0] gives 1.
  for (let at = 0; at < Math.min(a.length, b.length); at++) {
    const [x = 0, y = 0] = [a[at], b[at]];
    dot += x * y;
    normA += x * x;
    normB += y * y;
  }
  return normA === 0 || normB === 0 ? 0 : dot / Math.sqrt(normA * normB);
}
