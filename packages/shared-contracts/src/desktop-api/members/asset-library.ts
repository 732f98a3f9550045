import type { AssetRecord, AssetUpdate, AssetUpsert } from "../../asset-library/asset-requests";
import { request } from "../member-kinds";

/** Image assets. */
export const assetLibraryMembers = {
  listAssets: request("asset:list").as<(projectId: string) => AssetRecord[]>(),
  upsertAsset: request("asset:upsert").as<(input: AssetUpsert) => void>(),
  updateAsset:
    request("asset:update").as<(projectId: string, assetId: string, fields: AssetUpdate["fields"]) => void>(),
  deleteAsset: request("asset:delete").as<(projectId: string, assetId: string) => void>(),
  importAssets: request("asset:import-files").as<(projectDir: string, projectId: string) => string[]>(),
};
