/*
 * Removes a material step by step: its files, its rows in the index, what the deconstruction holds
 * on it, and last a change event. Files are removed as far as possible: a failure there is logged
 * and shows as a false flag in the reply, while a failure to delete the rows ends the call with a
 * refusal. Where no lane can be found for the row, the file steps are left out and the rest still
 * runs.
 */
import { existsSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage, type MaterialDeletionReply, refuse } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { keepFileBeforeLoss } from "../../workspace/local-history/local-history";
import { coerceMaterialIdInput, type ResolveChannelLane } from "./channel-lane";
import { materialSourcePath } from "./ingestion/source-path";
import { historyRootOf, type Lane } from "./lane";
import { derivedRelPathForMaterial, relInMaterialsOfSourcePath } from "./lanes";
import type { Materials } from "./materials";

export interface DeleteMaterialNeeds {
  materials: Pick<Materials, "materialIndexer" | "sendMaterialChanged">;
  resolveLane: ResolveChannelLane;
  /** Whoever takes novels apart removes what it has found in one. */
  deconstruction: { forgetMaterial(materialId: string): Promise<void> };
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

/** Deletes a material with its files, which stay in the lane's history. */
export function createDeleteMaterial(needs: DeleteMaterialNeeds) {
  const { materials, resolveLane, deconstruction, toolEvents, log } = needs;
  const { materialIndexer, sendMaterialChanged } = materials;

  // True means that the file is gone, even if it was missing before, since `force` lets `rmSync`
  // pass over an absent path. False means that there was no path to remove or that a step threw,
  // and the caller goes on in both cases.
  const removeFile = (lane: Lane, relPath: string | undefined, warning: string): boolean => {
    if (relPath === undefined) return false;
    const file = join(lane.materialsRoot, relPath);
    try {
      // Stands inside the try, so that a path refused here is logged and answered with false
      // before anything is touched.
      assertWithinProject(lane.materialsRoot, dirname(file));
      // The copy for the history has to come first: if keeping it throws, the removal below is
      // skipped and the file stays.
      if (existsSync(file)) keepFileBeforeLoss(historyRootOf(lane), file);
      rmSync(file, { force: true });
      return true;
    } catch (error) {
      log.warn({ err: errorMessage(error), relPath }, warning);
      return false;
    }
  };

  return async function deleteMaterial(input: unknown): Promise<MaterialDeletionReply> {
    const materialId = coerceMaterialIdInput(input);
    if (!materialId) return refuse("invalid-input", "需要 materialId");
    // Read before anything is deleted, because both file paths, the lane and the closing event are
    // derived from this row.
    const material = materialIndexer.getMaterialRow(materialId);
    if (!material) return refuse("not-found");
    const { scope, projectId } = material;
    const lane = resolveLane(material);
    const removed = { removedSourceFile: false, removedDerivedFile: false };
    if (lane) {
      const sourceWarning = "materials:delete source unlink failed - continuing";
      removed.removedSourceFile = removeFile(lane, relInMaterialsOfSourcePath(material), sourceWarning);
      const derivedRelPath = derivedRelPathForMaterial(material);
      const derivedWarning = "materials:delete derived unlink failed - continuing";
      removed.removedDerivedFile = removeFile(lane, derivedRelPath, derivedWarning);
      if (removed.removedDerivedFile && scope === "project" && derivedRelPath) {
        // Nothing watches hidden folders, and a tab with the text would save it anew.
        const path = materialSourcePath(scope, derivedRelPath);
        toolEvents.notifyUI({ type: "file:changed", projectPath: dirname(lane.materialsRoot), path });
      }
    }
    try {
      // When this throws, the files may be gone already, but no event is sent. If the row still
      // stands, a repeated call gets through the file steps, as absent files count as removed.
      await materialIndexer.deleteMaterialRows(materialId);
    } catch (error) {
      log.warn({ err: errorMessage(error), materialId }, "materials:delete rows cleanup failed");
      return refuse("operation-failed", errorMessage(error));
    }
    // Awaited before the event, so that listeners hear of the deletion only once this is done too.
    await deconstruction.forgetMaterial(materialId);
    sendMaterialChanged({ scope, projectId, materialId, reason: "deleted" });
    return { ok: true, ...removed };
  };
}
