import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../../ground/database/connection";
import { CRAFT_VECTORS } from "../../../ground/database/tables/craft-entries";
import type { Logger } from "../../../ground/logging/process-logger";
import { createTextEmbedding, type EmbeddingWarnings, type VectorStore } from "../../../story/story-index/embed-texts";
import type { Embed, EmbeddingCalls, ReindexOptions } from "../../../story/story-index/embedding-calls";
import { getCurrentVecDim } from "../../../story/story-index/vector-table";
import { deleteCraftVector, insertCraftVector } from "../craft-entries";
import { CRAFT_CARD_SOURCE_KIND, cardCraftId } from "./card-entry";

/** All that goes into the craft index. */
export const CRAFT_EMBEDDING: EmbeddingCalls = { taskType: "craft-index-embed", timeoutMs: 30_000, textsPerCall: 1 };

/** The vector of a condensed claim and the model that made it. Both are null when there is none. */
export type ClaimEmbedding = { vector: readonly number[]; modelId: string } | { vector: null; modelId: null };

export const NO_CLAIM_EMBEDDING: ClaimEmbedding = { vector: null, modelId: null };

export interface ClaimVectorsNeeds {
  database: StoryDatabase;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  embed: Embed;
  log: Logger;
}

/** The length of the vectors that the craft index takes, or null when it takes none. */
export const getCurrentCraftVecDim = (db: Database): number | null => getCurrentVecDim(db, CRAFT_VECTORS.name);

/** The model whose vectors the craft index holds. Those of another one cannot be compared with them. */
export function resolvePrevailingCraftVectorModel(db: Database): string | null {
  const first = (sql: string) => db.prepare<[], string>(sql).pluck().get();
  return (
    first("SELECT model FROM tessary_craft_entry WHERE model IS NOT NULL LIMIT 1") ??
    first("SELECT claim_model FROM tessary_craft_card WHERE claim_model IS NOT NULL LIMIT 1") ??
    null
  );
}

export const CRAFT_VECTOR_STORE: VectorStore = {
  table: CRAFT_VECTORS.name,
  prevailingModel: resolvePrevailingCraftVectorModel,
};

/** Who asks, and what the log says when there is no vector. */
interface ClaimEmbeddingUse {
  calls: EmbeddingCalls;
  warnings: EmbeddingWarnings;
}

export function createClaimEmbedding(
  { database, embed, log }: Omit<ClaimVectorsNeeds, "resolveEmbeddingModel">,
  { calls, warnings }: ClaimEmbeddingUse,
) {
  // A rebuild of the index makes the vectors that are missing.
  const embedTexts = createTextEmbedding({ database, embed, noteSilence: () => undefined, log }, CRAFT_VECTOR_STORE);
  return async (
    condensed: string,
    resolveModel: () => ResolvedModel | undefined,
    mayChangeModel = false,
  ): Promise<ClaimEmbedding> => {
    const texts = [{ kind: "body" as const, text: condensed }];
    const embedded = await embedTexts({ texts, calls, warnings, logFields: {}, resolveModel, mayChangeModel });
    const vector = embedded?.vectors[0];
    return embedded && vector ? { vector, modelId: embedded.modelId } : NO_CLAIM_EMBEDDING;
  };
}

/** By its vector a new claim is compared with those of all cards, rejected ones too. */
export function createClaimVectors({ database, resolveEmbeddingModel, embed, log }: ClaimVectorsNeeds) {
  const embedClaim = createClaimEmbedding(
    { database, embed, log },
    { calls: CRAFT_EMBEDDING, warnings: CLAIM_WARNINGS },
  );

  const deleteClaimVector = (db: Database, cardId: string) => {
    if (!database.isSqliteVecAvailable()) return;
    deleteCraftVector(db, cardClaimVectorId(cardId));
  };

  return {
    deleteClaimVector,

    /** Never fails: a card without a vector is still found by its words. */
    async embedClaimCondensed(
      condensed: string,
      { force, resolveModel = resolveEmbeddingModel }: ReindexOptions = {},
    ): Promise<ClaimEmbedding> {
      try {
        return await embedClaim(condensed, resolveModel, force);
      } catch (error) {
        log.warn({ err: errorMessage(error) }, CLAIM_WARNINGS.failedCall);
        return NO_CLAIM_EMBEDDING;
      }
    },

    /**
     * Replaces the card's vector by this one, or by none where the table has been made for another model since. Answers
     * what the card's row says of it.
     */
    replaceClaimVector(
      db: Database,
      { cardId, category }: { cardId: string; category: string },
      { vector, modelId }: ClaimEmbedding,
    ): { claimModel: string | null; claimDim: number | null } {
      deleteClaimVector(db, cardId);
      const isTaken = database.isSqliteVecAvailable() && getCurrentCraftVecDim(db) === vector?.length;
      if (vector === null || !isTaken) return { claimModel: null, claimDim: null };
      insertCraftVector(db, {
        vectorId: cardClaimVectorId(cardId),
        craftId: cardCraftId(cardId),
        craftType: category,
        sourceKind: CRAFT_CARD_SOURCE_KIND,
        kind: "claim",
        vector,
      });
      return { claimModel: modelId, claimDim: vector.length };
    },

    /** The search by meaning looks only among the vectors of the wanted category. */
    fileClaimVectorUnder(db: Database, cardId: string, category: string): void {
      if (!database.isSqliteVecAvailable()) return;
      db.prepare(`UPDATE ${CRAFT_VECTORS.name} SET craft_type = ? WHERE vector_id = ?`).run(
        category,
        cardClaimVectorId(cardId),
      );
    },
  };
}

const cardClaimVectorId = (cardId: string): string => `${cardCraftId(cardId)}#claim`;

const CLAIM_WARNINGS = {
  otherModel: "craft card: model mismatch (prevailing vs resolved) - claim vector pending; run rebuild to migrate",
  refusedVector: () => "craft card: claim embedding dim mismatch - vector pending",
  failedCall: "craft card: claim embed failed - vector pending",
};
