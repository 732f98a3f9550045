/*
 * Writes rows of `project_assets` into the searchable index, with the name and summary of an asset
 * as its text. `reindexAsset` handles one asset and removes its entry when the row is gone.
 * `reindexAll` does the same for a whole project through `runIndex`: it drops orphaned entries,
 * fits the vector table to the model, then writes each asset. Both read the assets from the
 * database, so a change has to be stored there before they are called.
 */
import type { ResolvedModel } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { EmbeddingWarnings } from "./embed-texts";
import { CARD_EMBEDDING, type ReindexOptions } from "./embedding-calls";
import { runIndex } from "./index-run";
import type { EntryVectorTable } from "./vector-table";
import type { EntryWriter } from "./write-entry";

/**
 * Stored with each entry written here and used again to list them, so the two must agree or
 * orphans would not be found.
 */
const LIBRARY_ASSET_SOURCE_KIND = "asset_card";

/**
 * Used when a single asset is written; `reindexAll` has warnings of its own for the run around it.
 */
const WARNINGS: EmbeddingWarnings = {
  otherModel: "tessary reindex: model mismatch (prevailing vs resolved) — FTS-only; run reindexAll to migrate",
  refusedVector: () => "tessary reindex: embedding dim mismatch — FTS-only",
  failedCall: "tessary reindex: embed failed — FTS-only",
};

export interface AssetRebuild {
  reindexed: number;
  /** The table of vectors was made anew, and all projects lost theirs. */
  dimChanged: boolean;
  /** Null when there was nothing to embed. */
  newDim: number | null;
}

export interface LibraryAssetEntriesNeeds {
  database: Pick<StoryDatabase, "getDb">;
  writer: EntryWriter;
  vectorTable: Pick<EntryVectorTable, "probeEmbeddingDim" | "ensureEntryVecDim">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  log: Logger;
}

interface AssetRow {
  assetId: string;
  type: string;
  name: string;
  summary: string | null;
}

/**
 * Ends with its WHERE clause so that `readAsset` can append a further condition to it.
 */
const SELECT_ASSETS = `
  SELECT asset_id AS assetId, asset_type AS type, asset_name AS name, summary FROM project_assets WHERE project_id = ?`;

export type LibraryAssetEntries = ReturnType<typeof createLibraryAssetEntries>;

/** Makes the pictures of the asset library searchable by what is written about them. */
export function createLibraryAssetEntries(needs: LibraryAssetEntriesNeeds) {
  const { database, writer, vectorTable, resolveEmbeddingModel, log } = needs;

  const reindexAssetDelete = (projectId: string, assetId: string): void => writer.deleteIndexEntry(projectId, assetId);

  const readAsset = (projectId: string, assetId: string) =>
    database.getDb().prepare<[string, string], AssetRow>(`${SELECT_ASSETS} AND asset_id = ?`).get(projectId, assetId);

  const reindexAsset = async (projectId: string, assetId: string, options: ReindexOptions = {}): Promise<void> => {
    const asset = readAsset(projectId, assetId);
    // A missing row means that the asset was deleted, so its entry goes too. This makes the method
    // fit for any change of an asset, deletion included.
    if (!asset) return reindexAssetDelete(projectId, assetId);
    // The same text is searched by word, hashed and embedded, so a changed name or summary also
    // changes the hash.
    const body = materializeBody(asset.name, asset.summary);
    await writer.writeIndexEntry(
      {
        projectId,
        id: assetId,
        sourceKind: LIBRARY_ASSET_SOURCE_KIND,
        type: asset.type,
        name: asset.name,
        bodyText: body,
        hash: hashOf(body),
        vectorTexts: [{ kind: "body", text: body }],
      },
      {
        ...options,
        calls: CARD_EMBEDDING,
        warnings: WARNINGS,
        logFields: { projectId, assetId },
        keepsFormerVectors: true,
        // Reads the row again at the moment it is asked, because the asset read above may have
        // been deleted in the meantime.
        stillExists: () => readAsset(projectId, assetId) !== undefined,
      },
    );
  };

  return {
    reindexAsset,
    reindexAssetDelete,

    /** Throws when no model is configured, or when it does not answer. */
    async reindexAll(projectId: string, options: ReindexOptions = {}): Promise<AssetRebuild> {
      // Unlike `reindexAsset`, a full rebuild forces new vectors unless the caller passes `force:
      // false`.
      const { force = true, resolveModel = resolveEmbeddingModel } = options;
      // Resolved once for the whole run. A change of settings halfway through would otherwise mix
      // vectors of two models.
      const model = resolveModel();
      if (!model) throw new Error("reindexAll: no embedding model configured - cannot rebuild vector index");
      const assets = database.getDb().prepare<[string], AssetRow>(SELECT_ASSETS).all(projectId);

      let newDim: number | null = null;
      let dimChanged = false;
      const { reindexed } = await runIndex({
        items: assets.map(({ assetId }) => ({
          id: assetId,
          // Answers true even if the text was unchanged, so `reindexed` counts the assets whose
          // write did not throw: 5 assets with one failure give 4.
          async write() {
            // Hands over the id alone, and the row is read again at that point. An asset deleted
            // since the list was made therefore loses its entry instead of being written from old
            // data.
            await reindexAsset(projectId, assetId, { force, resolveModel: () => model });
            return true;
          },
        })),
        listIndexed: () => writer.listStoredIds(projectId, LIBRARY_ASSET_SOURCE_KIND),
        removeOrphan: (assetId) => reindexAssetDelete(projectId, assetId),
        // `runIndex` calls this after removing orphans and before the first write. It does not
        // catch what is thrown here, so a failed probe ends the rebuild before any asset is
        // written.
        async prepare() {
          // With no assets there is no text to probe with: `newDim` stays null, `dimChanged` stays
          // false, and the vector table is left alone.
          if (assets.length === 0) return;
          const bodies = assets.map(({ name, summary }) => materializeBody(name, summary));
          newDim = await vectorTable.probeEmbeddingDim(model, bodies, CARD_EMBEDDING).catch((error) => {
            const reason = `embedding probe failed - cannot determine new model dim: ${errorMessage(error)}`;
            throw new Error(`reindexAll: ${reason}`, { cause: error });
          });
          // The table has to fit the length of the new vectors before the first of them is
          // written.
          dimChanged = vectorTable.ensureEntryVecDim(newDim);
        },
        warnings: {
          unlisted: "tessary reindexAll: cannot enumerate indexed assets - skipping orphan cleanup",
          orphanStays: "tessary reindexAll: orphan delete failed - continuing",
          itemFailed: "tessary reindexAll: per-asset reindex failed - continuing",
        },
        logFields: (assetId) => ({ projectId, assetId }),
        log,
      });
      return { reindexed, dimChanged, newDim };
    },
  };
}

/**
 * Leaves out a null or empty part: "Lantern" with the summary "Red paper" gives two lines, and
 * without a summary just "Lantern", with no line break at the end.
 */
function materializeBody(name: string, summary: string | null): string {
  return [name, summary].filter(Boolean).join("\n");
}
