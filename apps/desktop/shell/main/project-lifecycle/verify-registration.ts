/*
 * Decides whether the document in a folder belongs to a registration, by comparing the project
 * number in its `meta` with the registered one. A missing or foreign document gives null instead
 * of an error, and `quarantined` from the migration is passed on either way.
 */
import type { RegisteredProject } from "@tessary/shared-contracts";
import type { LoadedProject } from "../project-document/document-store";
import { nextVersion } from "../project-document/new-document";
import type { ProjectDocuments } from "../project-document/project-documents";
import type { ProjectRecord, ProjectRepository } from "../project-registry/project-repository";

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
): LoadedProject {
  const migrated = projectDocuments.migrateLegacyProjectJsonWithQuarantine(projectDir);
  const { quarantined } = migrated;
  const document = migrated.document ?? projectDocuments.loadProject(projectDir);
  const { projectId, identityBackfillPending, deletedAt, localFingerprint } = registration;

  // A number of nothing but blanks becomes an empty text and counts as none below.
  const ownId = document?.meta.project_id?.trim();
  if (!document || (ownId && ownId !== projectId)) return { document: null, quarantined };
  if (!identityBackfillPending) return { document: ownId ? document : null, quarantined };
  // Without a number nothing ties the document to a deleted registration, so it is not given that
  // number. One that already carries the matching number still passes.
  if (!ownId && deletedAt) return { document: null, quarantined };

  const identified = ownId
    ? document
    : projectDocuments.saveProject(
        projectDir,
        nextVersion({ ...document, meta: { ...document.meta, project_id: projectId } }),
      );
  // Comes after the save: if saving throws, the registration stays pending and a later load can
  // try again.
  projectRepository.completeProjectIdentityBackfill(localFingerprint, projectId);
  return { document: identified, quarantined };
}

/**
 * Names its fields one by one, so that `localFingerprint`, `deletedAt` and
 * `identityBackfillPending` stay out of the result.
 */
export function toRegisteredProject(registration: ProjectRecord): RegisteredProject {
  const { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt } = registration;
  return { projectId, name, type, path, coverImage, lastOpenedAt, createdAt, updatedAt };
}
