import { z } from "zod";
import type { Material } from "../materials/material-records";

/** Names a material of the global library, or of one project by the project's five digits. */
export const deconMaterialRefPattern = /^(?:global|project:(\d{5})):(mat-[0-9a-f]{12})$/;
export const deconMaterialRefSchema = z.string().regex(deconMaterialRefPattern);

export type MaterialAddress = Pick<Material, "scope" | "projectId" | "materialId">;

export function deconMaterialRef({ scope, projectId, materialId }: MaterialAddress): string {
  return scope === "global" ? `global:${materialId}` : `project:${projectId}:${materialId}`;
}

/** Null for a text that is no material reference. */
export function parseDeconMaterialRef(ref: string): MaterialAddress | null {
  const [, projectId = null, materialId] = deconMaterialRefPattern.exec(ref) ?? [];
  if (materialId === undefined) return null;
  return { scope: projectId === null ? "global" : "project", projectId, materialId };
}
