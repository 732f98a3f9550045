/*
 * Turns the methods of the desktop bridge that concern materials into functions bound to one
 * bridge. The requests hand their bridge method to required before they call it, and give its
 * answer back unchanged. The file path and folder helpers put up with a bridge that lacks their
 * method, and copying a path uses the browser's clipboard without the bridge.
 */
import type {
  BrimelDesktop,
  MaterialImportInput,
  MaterialLane,
  MaterialProvenancePatch,
  OnlineImportInput,
  OnlineSourceQuery,
} from "@tessary/shared-contracts";
import { required } from "../desktop-requests";

/** Requests about reference materials, also for the pages. */
export const materialRequests = (desktop: BrimelDesktop) => ({
  // The bridge method is looked up at the call, inside an async function, so whatever required
  // throws reaches the caller as a rejection.
  listMaterials: async (lane: MaterialLane) => required(desktop.listMaterials)(lane),
  listMaterialNames: async () => required(desktop.listMaterialNames)(),
  getMaterialDetail: async (materialId: string) => required(desktop.getMaterial)({ materialId }),
  deleteMaterial: async (materialId: string) => required(desktop.deleteMaterial)({ materialId }),
  reingestMaterial: async (materialId: string) => required(desktop.reingestMaterial)({ materialId }),
  importMaterials: async (input: MaterialImportInput) => required(desktop.importMaterials)(input),
  updateMaterialProvenance: async (input: { materialId: string; patch: MaterialProvenancePatch }) =>
    required(desktop.updateMaterialProvenance)(input),
  updateMaterialName: async (input: { materialId: string; name: string }) =>
    required(desktop.updateMaterialName)(input),
  importOnlineMaterial: async (input: OnlineImportInput) => required(desktop.importOnlineMaterial)(input),
  searchOnlineSources: async (input: OnlineSourceQuery) => required(desktop.searchOnlineSources)(input),

  /** The absolute path of a picked or dropped file; empty when it has none. */
  pathForImportFile(file: File): string {
    try {
      // A bridge without pathForFile ends in the same empty string as a throw, so callers have one
      // case to test.
      return desktop.pathForFile?.(file) ?? "";
    } catch {
      return "";
    }
  },
  revealInFolder: (fullPath: string): void => desktop.showItemInFolder?.(fullPath),
});

/** False when the clipboard refuses. */
export async function copyMaterialPath(fullPath: string): Promise<boolean> {
  try {
    // Without the await, a refusal would slip past the catch and the function would answer true.
    await navigator.clipboard.writeText(fullPath);
    return true;
  } catch {
    return false;
  }
}
