import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import { BLANKS, DIM_PROBE_TEXT, PROBE_EMBEDDING } from "../../../story/story-index/start-up-reconcile";
import { getCurrentVecDim, probeEmbeddingDim } from "../../../story/story-index/vector-table";
import type { CraftCardStore } from "../cards/card-store";
import { getCurrentCraftVecDim } from "../cards/claim-vectors";
import type { CraftDocumentsNeeds } from "./index-documents";
import type { CraftRebuild } from "./rebuild";

export interface StaleVectorsNeeds
  extends Pick<CraftDocumentsNeeds, "database" | "resolveEmbeddingModel" | "embed" | "log"> {
  cards: Pick<CraftCardStore, "reindexAllCards">;
  reindexAllCraft: () => Promise<CraftRebuild>;
}

/**
 * Rebuilds the craft index when its vectors do not fit the configured model. Otherwise only cards that lack a vector get
 * one, since each scan of the folders comes back to such documents: a text that the provider always refuses must not set
 * off a paid rebuild at every start. Never fails.
 */
export function createStaleVectorRenewal(needs: StaleVectorsNeeds) {
  const { database, resolveEmbeddingModel, cards, reindexAllCraft, log } = needs;
  return async function renewStaleVectors(): Promise<void> {
    try {
      database.getDb();
      const model = database.isSqliteVecAvailable() ? resolveEmbeddingModel() : undefined;
      if (!model) return;
      if (!(await fitsModel(needs, model))) {
        log.info("craft reindexAllCraft: starting (embedding model changed)");
        log.info(await reindexAllCraft(), "craft reindexAllCraft: done (embedding model changed)");
        return;
      }
      const written = await cards.reindexAllCards(() => model, { missingOnly: true });
      log.info({ written }, "craft reindexAllCraft: skipped - craft vector index healthy (CR-T2-003 tiering)");
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ err }, "craft reindexAllCraft: failed after embedding-model change - continuing");
    }
  };
}

async function fitsModel({ database, embed }: StaleVectorsNeeds, model: ResolvedModel): Promise<boolean> {
  const db = database.getDb();
  const storedModels = db.prepare<[], string>(STORED_MODELS).pluck().all();
  if (storedModels.some((stored) => stored !== model.modelId)) return false;
  const dim = getCurrentCraftVecDim(db);
  // The table of the stories is made for a model as soon as the author chooses it.
  const mayDiffer = dim !== getCurrentVecDim(db) || db.prepare<[], 0 | 1>(ANYTHING_MISSING).pluck().get() === 1;
  return !mayDiffer || dim === (await probeEmbeddingDim(embed, model, [DIM_PROBE_TEXT], PROBE_EMBEDDING));
}

const STORED_MODELS = `
  SELECT model FROM tessary_craft_entry WHERE model IS NOT NULL
  UNION SELECT claim_model FROM tessary_craft_card WHERE claim_model IS NOT NULL`;

// Only what a rebuild renews: the passages of a material that could not be read again stay without vectors.
const ANYTHING_MISSING = `
  SELECT EXISTS (SELECT 1 FROM tessary_craft_card WHERE claim_model IS NULL) OR EXISTS (
    SELECT 1 FROM tessary_craft_entry
    WHERE content_hash IS NULL AND trim(body_text, ${BLANKS}) <> '' AND (source_kind <> 'material_chunk' OR EXISTS (
      SELECT 1 FROM tessary_material WHERE material_id = substr(craft_id, 5, 16) AND status <> 'failed')))`;
