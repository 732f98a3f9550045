/*
 * Turns a rename on disk into a move of the asset records, then has the index read each record
 * concerned again. The two paths come as full paths and are made relative to the project first, as
 * the records hold them.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { pathInProject } from "../../ground/path-safety/project-paths";
import type { ProjectRepository } from "../project-registry/project-repository";
import { registeredProjectId } from "../tool-calls/registered-project";
import type { AssetRecords } from "./asset-records";

export interface RenamedPicturesNeeds {
  assetRecords: Pick<AssetRecords, "moveAssets">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  storyIndex: { reindexAsset(projectId: string, assetId: string): Promise<void> };
  log: Logger;
}

export type FollowRenamedPictures = ReturnType<typeof createFollowRenamedPictures>;

/** Has pictures keep all that is noted of them when they, or a folder above them, got another name. Never fails. */
export function createFollowRenamedPictures(needs: RenamedPicturesNeeds) {
  const { assetRecords, projectRepository, storyIndex, log } = needs;
  return async (projectDir: string, from: string, to: string): Promise<void> => {
    try {
      const projectId = registeredProjectId(projectRepository, projectDir);
      // A folder that is not a registered project has no id to look records up by.
      if (projectId === undefined) return;
      // Cutting the first character takes off the leading slash, leaving assets/images/hero.png as
      // stored.
      const [former, path] = [from, to].map((file) => pathInProject(projectDir, file).slice(1)) as [string, string];
      const renamed = assetRecords.moveAssets(projectId, former, path);
      // Includes the ids of records that the move deleted, so the index hears of those as well.
      for (const assetId of renamed) await storyIndex.reindexAsset(projectId, assetId);
    } catch (error) {
      log.warn({ err: errorMessage(error), from, to }, "notes on renamed pictures could not follow them");
    }
  };
}
