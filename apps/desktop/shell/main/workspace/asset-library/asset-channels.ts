/*
 * Answers requests to list, save, change, delete and import the assets of a project. Saving,
 * changing and deleting go the same way: the input is parsed, the record is changed, and only then
 * is the index asked to follow. A failing index therefore costs a warning and not the request.
 * Importing first checks the folder and its project, then leaves the work to `importImages`, which
 * gets the same indexing step.
 */
import { resolve } from "node:path";
import type { Dialogs } from "@tessary/desktop-host";
import {
  assetDeleteSchema,
  assetUpdateSchema,
  assetUpsertSchema,
  errorMessage,
  isFilledText,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import type { ProjectRepository } from "../project-registry/project-repository";
import type { AssetRecords } from "./asset-records";
import { importImages } from "./import-images";

/**
 * Shared by the upsert and update warnings; each puts its own action in front.
 */
const INDEX_LAGS = "tessary reindex failed (source row committed; derived index may lag)";

/** Lets agents find an asset by its name and summary. */
interface AssetIndex {
  /**
   * The result may be a promise or a plain value, since `follow` awaits whatever comes back.
   */
  reindexAsset(projectId: string, assetId: string): unknown;
  reindexAssetDelete(projectId: string, assetId: string): unknown;
}

export interface AssetChannelsNeeds {
  assetRecords: AssetRecords;
  storyIndex: AssetIndex;
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  dialogs: Dialogs;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

/** The project's pictures, as the assets panel keeps them. */
export function registerAssetIpc({ answer }: DesktopChannels, needs: AssetChannelsNeeds): void {
  const { assetRecords, projectRepository, storyIndex, allowedPaths, log } = needs;

  /** The change itself is stored by now, and stays so whatever becomes of the index. */
  const follow = async (assetId: string, warning: string, work: (index: AssetIndex) => unknown): Promise<void> => {
    // The await within the try catches a rejected promise as well as an error thrown at once.
    try {
      await work(storyIndex);
    } catch (error) {
      log.warn({ err: errorMessage(error), assetId }, warning);
    }
  };
  const indexAsset = (projectId: string, assetId: string, warning: string) =>
    follow(assetId, warning, (index) => index.reindexAsset(projectId, assetId));

  answer("asset:list", (projectId) => assetRecords.listAssets(z.string().parse(projectId)));

  answer("asset:upsert", async (input) => {
    const asset = assetUpsertSchema.parse(input);
    assetRecords.upsertAsset(asset);
    await indexAsset(asset.projectId, asset.assetId, `asset upsert: ${INDEX_LAGS}`);
  });

  answer("asset:update", async (projectId, assetId, fields) => {
    // Parsing throws on bad ids before anything is stored, so the index below is asked only with
    // ids that passed. It is asked even when `fields` is empty and no row changes.
    assetRecords.updateAsset(assetUpdateSchema.parse({ projectId, assetId, fields }));
    await indexAsset(projectId, assetId, `asset update: ${INDEX_LAGS}`);
  });

  answer("asset:delete", async (projectId, assetId) => {
    assetRecords.deleteAsset(assetDeleteSchema.parse({ projectId, assetId }));
    const warning = "asset delete: tessary reindex failed (source row deleted; derived index may lag)";
    await follow(assetId, warning, (index) => index.reindexAssetDelete(projectId, assetId));
  });

  answer("asset:import-files", async (projectDir, projectId) => {
    // Both checks come before the folder is used for anything, so a refused folder gets no files
    // and no records.
    allowedPaths.assertSafePath(projectDir);
    assertProjectFolder(projectDir);
    // The pictures would lie in one project and be listed in another.
    if (isFilledText(projectId) && projectRepository.getProjectById(projectId)?.path !== resolve(projectDir)) {
      throw new Error(`Project ${projectId} has another folder`);
    }
    return importImages(projectDir, projectId, {
      ...needs,
      // Stands after the spread needs and binds the project id, so the import passes only an asset
      // id and an index error ends in `follow` as a warning.
      indexAsset: (assetId) => indexAsset(projectId, assetId, "asset import: tessary reindex failed"),
    });
  });
}
