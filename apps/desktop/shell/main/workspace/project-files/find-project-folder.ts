import { join, resolve } from "node:path";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { isSafePath } from "../../ground/path-safety/containment";
import { isProjectRoot } from "../local-history/find-project-root";
import type { ProjectRepository } from "../project-registry/project-repository";
import { WORK_FOLDERS } from "./chapter-file-path";

export interface FindProjectFolderNeeds {
  allowedPaths: Pick<AllowedPaths, "allowPath" | "getProjectsRoot">;
  projectRepository: Pick<ProjectRepository, "listProjects">;
}

/**
 * The folder of the project that an author means who has picked `path`: mostly that one, and for the chapters of a work the
 * work itself. Null for a folder in which several works are kept: as a project, it would be all of them.
 */
export function findProjectFolder(
  { allowedPaths, projectRepository }: FindProjectFolderNeeds,
  path: string,
): string | null {
  const picked = resolve(path);
  if (isProjectRoot(picked)) return picked;
  const projects = projectRepository
    .listProjects()
    .map((project) => project.path)
    .filter(isProjectRoot);
  const around = projects.find((project) => WORK_FOLDERS.some((name) => isSafePath(join(project, name), picked)));
  if (around !== undefined) return allowedPaths.allowPath(around);
  return [allowedPaths.getProjectsRoot(), ...projects].some((folder) => isSafePath(picked, folder)) ? null : picked;
}
