/*
 * Builds the parts that keep craft knowledge and returns them as one object. They share one
 * database and one card store: merge reviews and terms are built on that store, and new claims on
 * all three. The order of construction follows from this, since each part is handed the ones made
 * before it.
 */
import { createCraftFolderWatcher } from "../../story/story-index/craft-folder-watcher";
import { createCraftCardStore } from "./cards/card-store";
import { createCraftDistillLedgers } from "./distillation/ledger";
import { craftFolders } from "./documents/craft-document";
import { type CraftDocumentsNeeds, createCraftDocumentIndex } from "./documents/index-documents";
import { createCraftRebuild, type RenewSharedMaterials } from "./documents/rebuild";
import { createStaleVectorRenewal } from "./documents/renew-stale-vectors";
import { createCraftMergeReviews } from "./merge-reviews";
import { createNewClaims } from "./new-claims";
import { createCraftTerms } from "./terms";

export interface CraftNeeds extends Omit<CraftDocumentsNeeds, "craftFolders"> {
  home: string;
  resourcesDir: string;
  /**
   * When left out, the rebuild gets a function that resolves at once and renews nothing.
   */
  renewMaterials?: RenewSharedMaterials;
}

export type Craft = ReturnType<typeof createCraft>;

/** What the author has learned of the craft: documents, cards with their vocabulary, and the questions that are open. */
export function createCraft({ home, resourcesDir, renewMaterials = async () => undefined, ...given }: CraftNeeds) {
  // The folders follow from home and resourcesDir; CraftNeeds omits the field, so that no caller
  // passes a second, differing value.
  const needs = { ...given, craftFolders: craftFolders(home, resourcesDir) };
  const { database, log } = needs;
  const cards = createCraftCardStore(needs);
  const documentIndex = createCraftDocumentIndex(needs);
  const reindexAllCraft = createCraftRebuild({ ...needs, documentIndex, cards, renewMaterials });
  // The transaction is taken out here and offered with the card repository instead, so the
  // returned mergeReviews does not have it.
  const { runCraftMergeResolveTransaction, ...mergeReviews } = createCraftMergeReviews({ database, cards });
  const terms = createCraftTerms({ database, cards });
  return {
    craftFolders: needs.craftFolders,
    tessaryCraftCardRepository: { ...cards, runCraftMergeResolveTransaction },
    tessaryCraftTermRepository: terms,
    mergeReviews,
    newClaims: createNewClaims({ ...needs, cards, terms, mergeReviews }),
    distillLedgers: createCraftDistillLedgers(database),
    documents: {
      ...documentIndex,
      reindexAllCraft,
      renewStaleVectors: createStaleVectorRenewal({ ...needs, cards, reindexAllCraft }),
    },
    folderWatcher: createCraftFolderWatcher({
      craftDir: needs.craftFolders.user,
      scanAndReindexCraftKb: documentIndex.scanAndReindexCraftKb,
      log,
    }),
  };
}
