/*
 * Lets the user pick images, copies each one into the project's image folder and, when the project
 * has an id, writes an asset record and waits for its indexing. The pictures are handled one after
 * another, and one that fails is logged and skipped without stopping the rest. The paths that
 * succeeded go out in a single event to the pages and are also the answer.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { basename, parse } from "node:path";
import type { Dialogs } from "@tessary/desktop-host";
import { errorMessage, isFilledText } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import { copyFileBeside, pickFilesOfKind } from "../../ground/import-picked-files";
import type { Logger } from "../../ground/logging/process-logger";
import { buildProjectPath } from "../../ground/path-safety/project-paths";
import type { AssetRecords } from "./asset-records";

const ASSETS_IMAGES_DIR = "assets/images";
const ASSET_IMAGE_EXTS = [".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg"];

export interface ImageImportNeeds {
  dialogs: Dialogs;
  assetRecords: Pick<AssetRecords, "upsertAsset">;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
  /** Never fails. */
  indexAsset(assetId: string): Promise<void>;
}

/**
 * Copies the pictures that the author picks into the project, and answers their paths there. A folder that is not
 * registered yet has no project id, and its pictures get no records.
 */
export async function importImages(projectDir: string, projectId: string, needs: ImageImportNeeds): Promise<string[]> {
  const { dialogs, assetRecords, toolEvents, log, indexAsset } = needs;
  const sources = await pickFilesOfKind(dialogs, ASSET_IMAGE_EXTS, { several: true });
  // With nothing picked, no folder is made and no event goes out.
  if (sources.length === 0) return [];
  const folder = buildProjectPath(projectDir, ASSETS_IMAGES_DIR);
  mkdirSync(folder, { recursive: true });

  const imported: string[] = [];
  for (const source of sources) {
    try {
      // The name is read from the path of the copy and not from the source, so that the record and
      // the event name the file as it lies in the project.
      const fileName = basename(await copyFileBeside(folder, source));
      // Joined with "/" on every system, unlike the folder path on disk. A copy named "lamp.png"
      // gives "assets/images/lamp.png" here and the asset name "lamp" below.
      const relativePath = `${ASSETS_IMAGES_DIR}/${fileName}`;
      if (isFilledText(projectId)) {
        const assetId = randomUUID();
        const assetName = parse(fileName).name;
        assetRecords.upsertAsset({ assetId, projectId, assetType: "image", assetName, relativePath });
        await indexAsset(assetId);
      }
      imported.push(relativePath);
    } catch (error) {
      log.warn({ err: errorMessage(error), src: source }, "asset import failed");
    }
  }
  if (imported.length > 0) toolEvents.notifyUI({ type: "image:created", projectPath: projectDir, paths: imported });
  return imported;
}
