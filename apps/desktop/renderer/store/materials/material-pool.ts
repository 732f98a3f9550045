import type { BrimelDesktop, MaterialSummary } from "@tessary/shared-contracts";
import { materialRequests } from "./material-requests";

/** The materials of the library and, when a project is open, its own. Each stands there once. */
export async function loadMaterialPool(desktop: BrimelDesktop, projectId?: string | null): Promise<MaterialSummary[]> {
  const { listMaterials } = materialRequests(desktop);
  const materials = await listMaterials({ scope: "global" });
  const own = projectId ? await listMaterials({ scope: "project", projectId }) : [];
  return [...new Map([...materials, ...own].map((material) => [material.materialId, material])).values()];
}
