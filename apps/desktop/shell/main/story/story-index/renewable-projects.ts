import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { ProjectRecord, ProjectRepository } from "../../workspace/project-registry/project-repository";

/**
 * As a condition on entries: those of the indexes that can be made anew from the project's folder and records. A material
 * that could not be read again keeps its old passages, and nothing renews them.
 */
export const RENEWED_ENTRIES = `(source_kind IN ('asset_card', 'setting_card', 'setting_md', 'chapter', 'chapter_summary')
  OR source_kind = 'material' AND EXISTS (
    SELECT 1 FROM tessary_material WHERE material_id = substr(chapter_id, 1, 16) AND tessary_material.status <> 'failed'))`;

/**
 * Whether the project's entries can be made anew. Those of a project that the author has put away, or whose disk is not
 * there, must neither be paid for nor be taken for orphans.
 */
export function isRenewable({ path, deletedAt }: ProjectRecord): boolean {
  return Boolean(path) && deletedAt === undefined && existsSync(path);
}

/** The project in a folder, unless its entries are to be left alone. */
export function findRenewableProject(
  projectRepository: Pick<ProjectRepository, "getProject">,
  projectDir: string,
): ProjectRecord | undefined {
  const project = projectRepository.getProject(resolve(projectDir));
  return project && isRenewable(project) ? project : undefined;
}
