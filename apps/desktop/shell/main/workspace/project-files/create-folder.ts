/*
 * Creates a project's folder on disk, puts it under git and answers the path that `allowPath`
 * returns. The parent is settled before the name is looked at, and both before `mkdirSync` runs,
 * so a refused request throws without making the project's folder. Git comes last and may fail
 * without failing the request.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { assertSafeDiskName, PROJECT_NAME_MAX_LENGTH } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { GitVersioning } from "../git-versioning/git-versioning";
import type { LastTexts } from "../local-history/last-texts";
import type { ProjectDocuments } from "../project-document/project-documents";

export interface CreateFolderNeeds {
  allowedPaths: AllowedPaths;
  projectDocuments: Pick<ProjectDocuments, "forgetProject">;
  lastTexts: Pick<LastTexts, "forget">;
  gitVersioning: Pick<GitVersioning, "initRepo">;
  log: Logger;
}

/** Makes the folder of a new project, in the projects root unless the author chose a folder inside it. */
export async function createProjectFolder(
  { allowedPaths, projectDocuments, lastTexts, gitVersioning, log }: CreateFolderNeeds,
  parentDir: string | undefined,
  name: string,
): Promise<string> {
  const parent = allowedPaths.resolveCreateParent(parentDir);
  if (!parent.ok) throw new Error(parent.reason);
  allowedPaths.assertSafePath(parent.dir);
  if (typeof name !== "string" || name.trim() === "") throw new Error("项目名称为空");
  // `join` would resolve this name to the folder above the parent.
  if (name.trim() === "..") throw new Error("项目名称不能是相对路径段（..）");
  assertSafeDiskName(name, { maxLength: PROJECT_NAME_MAX_LENGTH });

  const projectDir = join(parent.dir, name);
  allowedPaths.assertSafePath(projectDir);
  // With `recursive`, `mkdirSync` answers undefined if the folder already exists, so what is
  // remembered of an existing project stays.
  if (mkdirSync(projectDir, { recursive: true })) {
    projectDocuments.forgetProject(projectDir);
    lastTexts.forget(projectDir);
  }
  try {
    await gitVersioning.initRepo(projectDir);
  } catch (err) {
    log.warn({ projectDir, err }, "project:create-directory git init failed — continuing without version management");
  }
  return allowedPaths.allowPath(projectDir);
}
