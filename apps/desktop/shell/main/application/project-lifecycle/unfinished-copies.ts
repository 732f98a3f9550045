import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";

const UNFINISHED_COPY = /^\.unfinished-copy-[0-9a-f-]{36}$/;

/** Where a copy of a project grows until it is whole. It lies beside its final place, so that it only has to move. */
export const unfinishedCopyBeside = (target: string): string =>
  join(dirname(target), `.unfinished-copy-${randomUUID()}`);

export interface UnfinishedCopiesNeeds {
  projectRepository: Pick<ProjectRepository, "listProjects" | "getProjectById">;
  projectDocuments: Pick<ProjectDocuments, "loadProject">;
  log: Logger;
}

/** After a crash: a copy that is already registered takes its place, and any other is removed. */
export function finishInterruptedCopies({ projectRepository, projectDocuments, log }: UnfinishedCopiesNeeds): void {
  const parents = new Set(projectRepository.listProjects().map(({ path }) => dirname(path)));
  for (const parent of parents) {
    if (!existsSync(parent)) continue;
    for (const name of readdirSync(parent).filter((entry) => UNFINISHED_COPY.test(entry))) {
      const copy = join(parent, name);
      const { project_id: projectId } = projectDocuments.loadProject(copy)?.meta ?? {};
      const registration = projectId && projectRepository.getProjectById(projectId);
      const isAwaited =
        registration &&
        !registration.deletedAt &&
        dirname(registration.path) === parent &&
        !existsSync(registration.path);
      if (isAwaited) renameSync(copy, registration.path);
      else rmSync(copy, { recursive: true, force: true });
      log.info({ copy, projectId, isAwaited }, "interrupted project copy settled");
    }
  }
}
