import type { ProjectDocument, ProjectMeta, RegisteredProject } from "@tessary/shared-contracts";
import { nextVersion } from "../project-document/new-document";
import type { ProjectDocuments } from "../project-document/project-documents";
import { withProjectLock } from "../project-document/project-lock";
import type { ProjectRecord, ProjectRepository } from "./project-repository";

export interface VerificationNeeds {
  projectDocuments: ProjectDocuments;
  projectRepository: Pick<ProjectRepository, "completeProjectIdentityBackfill" | "noteDocument">;
}

/**
 * The document of a registered folder. All that is known of its story hangs on the registration's number, so the folder
 * keeps that: a document that comes back with another one or none, such as from an earlier version or another computer,
 * gets it again. The caller holds the project's lock.
 */
export function loadVerifiedProjectDocument(
  { projectDocuments, projectRepository }: VerificationNeeds,
  projectDir: string,
  registration: ProjectRecord,
): ProjectDocument | null {
  const document = projectDocuments.migrateLegacyProjectJson(projectDir);
  const { projectId, identityBackfillPending, deletedAt, localFingerprint } = registration;

  if (!document) return null;
  const hasNumber = document.meta.project_id?.trim() === projectId;
  if (!hasNumber && deletedAt) return null;

  const identified = hasNumber
    ? document
    : projectDocuments.saveProject(
        projectDir,
        nextVersion({ ...document, meta: { ...document.meta, project_id: projectId } }),
      );
  if (identityBackfillPending) projectRepository.completeProjectIdentityBackfill(localFingerprint, projectId);
  noteDocument(projectRepository, registration, projectDocuments.storedMeta(projectDir));
  return identified;
}

/** By its own id, the project is known again in another folder. */
export function noteDocument(
  projectRepository: Pick<ProjectRepository, "noteDocument">,
  registration: ProjectRecord | undefined,
  stored: ProjectMeta | undefined,
): void {
  if (!registration || !stored || stored.id === registration.documentId) return;
  projectRepository.noteDocument(registration.localFingerprint, stored.id);
}

/** Whether the folder still is the project that is registered there. Most documents tell it by the head of their file. */
export function isRegisteredProject(
  needs: VerificationNeeds,
  projectDir: string,
  registration: ProjectRecord,
): boolean | Promise<boolean> {
  const { projectId, identityBackfillPending } = registration;
  const stored = identityBackfillPending ? undefined : needs.projectDocuments.storedMeta(projectDir);
  if (stored?.project_id?.trim() === projectId) {
    noteDocument(needs.projectRepository, registration, stored);
    return true;
  }
  return withProjectLock(projectDir, () => loadVerifiedProjectDocument(needs, projectDir, registration) !== null);
}

export function toRegisteredProject(registration: ProjectRecord): RegisteredProject {
  const { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt } = registration;
  return { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt };
}
