import type { ProjectDocument, RegisteredProject } from "@tessary/shared-contracts";
import { nextVersion } from "../project-document/new-document";
import type { ProjectDocuments } from "../project-document/project-documents";
import type { ProjectRecord, ProjectRepository } from "./project-repository";

export interface VerificationNeeds {
  projectDocuments: ProjectDocuments;
  projectRepository: Pick<ProjectRepository, "completeProjectIdentityBackfill">;
}

/**
 * The document of a registered folder, provided that it is the registered project: the document must carry the number of
 * the registration. Registrations from before documents carried one write it now. The caller holds the project's lock.
 */
export function loadVerifiedProjectDocument(
  { projectDocuments, projectRepository }: VerificationNeeds,
  projectDir: string,
  registration: ProjectRecord,
): ProjectDocument | null {
  const document = projectDocuments.migrateLegacyProjectJson(projectDir);
  const { projectId, identityBackfillPending, deletedAt, localFingerprint } = registration;

  const ownId = document?.meta.project_id?.trim();
  if (!document || (ownId && ownId !== projectId)) return null;
  if (!identityBackfillPending) return ownId ? document : null;
  if (!ownId && deletedAt) return null;

  const identified = ownId
    ? document
    : projectDocuments.saveProject(
        projectDir,
        nextVersion({ ...document, meta: { ...document.meta, project_id: projectId } }),
      );
  projectRepository.completeProjectIdentityBackfill(localFingerprint, projectId);
  return identified;
}

export function toRegisteredProject(registration: ProjectRecord): RegisteredProject {
  const { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt } = registration;
  return { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt };
}
