import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import { CRAFT_VECTORS } from "../../../ground/database/tables/craft-entries";
import { replaceVectorTable } from "../../../ground/database/vector-tables";
import { probeEmbeddingDim } from "../../../story/story-index/vector-table";
import type { CraftCardStore } from "../cards/card-store";
import { CRAFT_EMBEDDING, getCurrentCraftVecDim } from "../cards/claim-vectors";
import { type ListedCraftDocument, readCraftDocument } from "./craft-document";
import type { CraftDocumentIndex, CraftDocumentsNeeds } from "./index-documents";

export interface CraftRebuild {
  /** Documents. */
  reindexed: number;
  dimChanged: boolean;
  newDim: number | null;
  cardsReembedded: number;
}

export interface CraftRebuildNeeds extends CraftDocumentsNeeds {
  documentIndex: Pick<CraftDocumentIndex, "listCraftMdFiles" | "reindexEach">;
  cards: Pick<CraftCardStore, "firstCraftCardCondensed" | "reindexAllCards">;
  renewMaterials: RenewSharedMaterials;
}

/** Makes the vectors of the materials that all projects share anew. They stand in the craft index too. */
export type RenewSharedMaterials = (resolveModel: () => ResolvedModel) => Promise<void>;

/**
 * Makes all vectors of the craft index anew, with the embedding model that is configured now. Whoever asks for it while it
 * runs gets the result of that run.
 */
export function createCraftRebuild(needs: CraftRebuildNeeds) {
  const { documentIndex, cards, renewMaterials, resolveEmbeddingModel, embed, log } = needs;

  const rebuild = async (): Promise<CraftRebuild> => {
    const model = resolveEmbeddingModel();
    if (!model) throw new Error("reindexAllCraft: no embedding model configured - cannot rebuild vector index");
    const documents = await documentIndex.listCraftMdFiles();
    const condensed = cards.firstCraftCardCondensed();
    const sample = (await firstFilledBody(documents)) ?? condensed ?? "";
    const newDim = await probeEmbeddingDim(embed, model, [sample], CRAFT_EMBEDDING).catch((error) => {
      const reason = errorMessage(error);
      throw new Error(`reindexAllCraft: embedding probe failed - cannot determine new model dim: ${reason}`);
    });
    const remade = fitVectorTable(needs, newDim);
    const resolveModel = () => model;
    const renewSharedMaterials = () =>
      renewMaterials(resolveModel).catch((error) =>
        log.warn({ err: errorMessage(error) }, "reindexAllCraft: material sweep failed - continuing"),
      );
    if (documents.length === 0 && condensed === null) {
      await renewSharedMaterials();
      return { reindexed: 0, dimChanged: remade !== undefined, newDim: remade ? newDim : null, cardsReembedded: 0 };
    }

    const reindexed = await documentIndex.reindexEach(documents, { force: true, resolveModel });
    const cardsReembedded = await cards.reindexAllCards(resolveModel).catch((error) => {
      log.warn({ err: errorMessage(error) }, "reindexAllCraft: card sweep failed - continuing");
      return 0;
    });
    await renewSharedMaterials();
    return { reindexed, dimChanged: remade === "dim-change", newDim, cardsReembedded };
  };

  let running: Promise<CraftRebuild> | undefined;
  return function reindexAllCraft(): Promise<CraftRebuild> {
    running ??= rebuild().finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** Answers why the table was made anew, if it was. All entries then wait for new vectors. */
function fitVectorTable(
  { database, log }: CraftRebuildNeeds,
  newDim: number,
): "missing-recreate" | "dim-change" | undefined {
  const oldDim = getCurrentCraftVecDim(database.getDb());
  if (!database.isSqliteVecAvailable() || oldDim === newDim) return undefined;
  database.transaction((db) => {
    replaceVectorTable(db, CRAFT_VECTORS, newDim);
    // A rebuild that is cut short must not leave cards that claim to have a vector.
    db.exec("UPDATE tessary_craft_card SET claim_model = NULL, claim_dim = NULL WHERE claim_model IS NOT NULL");
  });
  const reason = oldDim === null ? "missing-recreate" : "dim-change";
  log.info({ oldDim, newDim, reason }, "craft index: vector table made anew (all craft vectors dropped)");
  return reason;
}

async function firstFilledBody(documents: readonly ListedCraftDocument[]): Promise<string | undefined> {
  for (const { filePath } of documents) {
    // It may have gone since it was listed.
    const body = await readCraftDocument(filePath).then(
      (document) => document.body,
      () => "",
    );
    if (body.trim() !== "") return body;
  }
  return undefined;
}
