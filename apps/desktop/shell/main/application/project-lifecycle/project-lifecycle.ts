/*
 * Duplicates, renames and deletes whole projects, keeping the folder, the document and the
 * registry in agreement. Each operation goes through a common wrapper that resolves the path,
 * remembers the current phase and turns an exception into a refusal. Inside it the checks run
 * first, then the change itself under the lock of the project's folder. Database changes that
 * belong to a document are made in one transaction with the writing of that document, so a failed
 * write takes them back.
 */
import { randomUUID } from "node:crypto";
import { existsSync, renameSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { getBgTaskRegistry, releaseProjectSessions } from "@tessary/desktop-agent";
import {
  findDiskNameViolation,
  type ProjectDeletionAnswer,
  type ProjectDocument,
  type ProjectLifecycleAnswer,
  type ProjectRefusal,
  type RefusedLifecycleAnswer,
  sanitizeDiskName,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { copyKnowledge } from "../../ground/database/project-knowledge";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { isSafePath } from "../../ground/path-safety/containment";
import type { Deconstruction } from "../../library/deconstruction/deconstruction";
import type { Materials } from "../../library/materials/materials";
import type { LastTexts } from "../../workspace/local-history/last-texts";
import { nextVersion } from "../../workspace/project-document/new-document";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { withMeta } from "../../workspace/project-document/project-meta";
import type { ProjectRecord, ProjectRepository } from "../../workspace/project-registry/project-repository";
import { loadVerifiedProjectDocument, toRegisteredProject } from "../../workspace/project-registry/verify-registration";
import { copyProject, remapProjectFile } from "./copy-project";
import type { OpenProject } from "./open-project";
import { unfinishedCopyBeside } from "./unfinished-copies";

/** In UTF-16 units. */
const NAME_MAX_LENGTH = 120;
/**
 * The name limit alone does not ensure this: 120 Han characters pass it and take 360 bytes.
 */
const LONGEST_FILE_NAME_BYTES = 255;

export interface ProjectLifecycleNeeds {
  database: Pick<StoryDatabase, "transaction">;
  projectRepository: ProjectRepository;
  projectDocuments: ProjectDocuments;
  lastTexts: Pick<LastTexts, "forget">;
  openProject: Pick<OpenProject, "letGoOf" | "watchProject">;
  materials: { materialIndexer: Pick<Materials["materialIndexer"], "copyMaterialRows"> };
  deconstruction: Pick<Deconstruction, "pauseJobsOfProject">;
  allowedPaths: AllowedPaths;
  log: Logger;
}

type Action = "duplicate" | "rename" | "delete";
/** Names what the operation does next, for the log entry of a failure. */
type Enter = (phase: string, details?: { targetPath: string }) => void;

export type ProjectLifecycle = ReturnType<typeof createProjectLifecycle>;

/** What the list of projects does with a whole project. Nothing here throws: every failure has its code. */
export function createProjectLifecycle(needs: ProjectLifecycleNeeds) {
  const { database, projectRepository, projectDocuments, lastTexts, openProject } = needs;
  const { materials, deconstruction, allowedPaths, log } = needs;

  const run = async <Answer>(
    action: Action,
    projectPath: string,
    work: (folder: string, enter: Enter) => Promise<Answer | RefusedLifecycleAnswer>,
  ): Promise<Answer | RefusedLifecycleAnswer> => {
    // Holds until the work first calls enter, so a failed path check is logged under this phase.
    let at: Record<string, string> = { phase: "path-guard" };
    try {
      // It would stand for the folder that the application was started in.
      if (projectPath === "") throw new Error("No project is named");
      // The await matters: without it a rejected promise would leave this function past the catch.
      return await work(resolve(projectPath), (phase, details) => {
        // Replaces the whole entry, so a target path named for one phase does not carry over to
        // the next.
        at = { phase, ...details };
      });
    } catch (err) {
      log.warn({ action, projectPath, ...at, err }, "project lifecycle failed");
      return refuse("operation-failed");
    }
  };

  // An archived project keeps its row with a deletion time. Here it counts as not registered.
  const liveRegistration = (folder: string): ProjectRecord | undefined => {
    const registration = projectRepository.getProject(folder);
    return registration?.deletedAt ? undefined : registration;
  };
  const loadVerified = (folder: string, registration: ProjectRecord) =>
    loadVerifiedProjectDocument(needs, folder, registration);

  return {
    /** The copy lies beside the original, under its new name. */
    duplicateProject: (projectPath: string, name: string): Promise<ProjectLifecycleAnswer> =>
      run("duplicate", projectPath, async (source, enter) => {
        const newName = normalizeProjectName(name);
        if (newName === undefined) return refuse("invalid-name");
        // Throws for a path that is not allowed, which the wrapper answers with "operation-failed"
        // and not with a reason of its own.
        allowedPaths.assertSafePath(source);
        if (!isFolder(source)) return refuse("not-found");
        enter("read-source-registration");
        const registration = liveRegistration(source);
        if (!registration) return refuse("not-found");

        const target = join(dirname(source), folderNameOf(newName));
        // A name is taken by a folder on disk or by a live registration, even if that project's
        // folder is missing. The registration of a deleted project does not block it.
        const isTaken = () => existsSync(target) || liveRegistration(target) !== undefined;
        enter("read-target-registration", { targetPath: target });
        // Spares a long copy when the name is plainly taken. The same check is repeated after the
        // copying, which gives others time to take it.
        if (isTaken()) return refuse("name-exists");

        enter("copy-or-register", { targetPath: target });
        // Held from the reading of the document to the final renaming, so other work under the
        // same lock cannot change the original halfway through the copy.
        return withProjectLock(source, async () => {
          const document = loadVerified(source, registration);
          if (!document) return refuse("not-found");
          // The files gather under another name beside the target. The target itself appears in
          // one step through the renaming, and never half filled.
          const copy = unfinishedCopyBeside(target);
          try {
            await copyProject(source, copy);
            // Someone else may have taken the name meanwhile. From here on nothing can come in between.
            if (isTaken()) return refuse("name-exists");
            // An earlier project may have lain at this path, and what is remembered of it must not
            // be taken for the copy's.
            projectDocuments.forgetProject(target);
            lastTexts.forget(target);
            // Registers the target path while the files still lie in the unfinished copy. From the
            // check above to the renaming there is no await, so nothing else in this process runs
            // in between.
            const duplicate = registerCopy(document, { name: newName, source, target, copy }, registration);
            try {
              renameSync(copy, target);
            } catch (error) {
              // The transaction is already committed at this point, so the registration has to be
              // removed explicitly, or it would name a folder that does not exist.
              projectRepository.purgeProject(target);
              throw error;
            }
            allowedPaths.allowPath(target);
            return { ok: true, project: toRegisteredProject(duplicate) };
          } finally {
            // After the renaming there is nothing left here, and force lets that pass. After a
            // refusal or a failure this removes the partial copy.
            await rm(copy, { recursive: true, force: true });
          }
        });
      }),

    /** Changes the name that the author sees. The folder keeps its own. */
    renameProject: (projectPath: string, name: string): Promise<ProjectLifecycleAnswer> =>
      run("rename", projectPath, async (folder, enter) => {
        const newName = normalizeProjectName(name);
        if (newName === undefined) return refuse("invalid-name");
        allowedPaths.assertSafePath(folder);
        if (!isFolder(folder)) return refuse("not-found");
        enter("read-registration");
        const registration = liveRegistration(folder);
        if (!registration) return refuse("not-found");

        enter("write-metadata");
        return withProjectLock(folder, () => {
          const document = loadVerified(folder, registration);
          if (!document) return refuse("not-found");
          // The project id is written from the registry along with the name, so the document
          // carries the id it is registered under.
          const meta = { ...document.meta, name: newName, project_id: registration.projectId };
          // The registry takes the new name only when the document has it.
          const renamed = database.transaction(() => {
            const record = projectRepository.renameProject(folder, newName);
            // Throwing rolls the transaction back before the document is touched.
            if (!record) throw new Error("Project registration not found");
            // Comes last in the transaction: if the writing fails, the exception also undoes the
            // new name in the registry.
            projectDocuments.saveProject(folder, nextVersion(withMeta(document, meta)));
            return record;
          });
          return { ok: true, project: toRegisteredProject(renamed) };
        });
      }),

    /** The folder goes to the system's trash, from where the author can fetch it back. */
    deleteProject: (projectPath: string, trash: (path: string) => Promise<void>): Promise<ProjectDeletionAnswer> =>
      run("delete", projectPath, async (folder, enter) => {
        allowedPaths.assertSafePath(folder);
        // Checked before the registration, so such a folder is refused even if it is registered as
        // a project.
        if (isProtectedProjectPath(folder)) return refuse("protected-path");
        enter("read-registration");
        const registration = liveRegistration(folder);
        if (!registration) return refuse("not-found");

        enter("trash-or-archive");
        return withProjectLock(folder, async () => {
          // A folder that has already disappeared needs no trash, but its registration is still
          // archived below. Otherwise the project could not be removed from the list.
          if (existsSync(folder)) {
            if (!loadVerified(folder, registration)) return refuse("not-found");
            // Has to come before the trash, while the answer can still tell whether the project
            // must be reopened after a failure.
            const wasOpen = openProject.letGoOf(folder);
            releaseProjectSessions(folder);
            getBgTaskRegistry().forgetProject(folder);
            try {
              await trash(folder);
            } catch (error) {
              // The folder is still in place if the trash refuses it, so an open project is
              // followed again. Background tasks that were cancelled do not come back.
              if (wasOpen) openProject.watchProject(folder);
              throw error;
            }
          }
          // Reached only when the folder is gone, so a failed move to the trash leaves the path
          // allowed, the jobs running and the project listed.
          allowedPaths.revokePath(folder);
          deconstruction.pauseJobsOfProject(registration.projectId);
          if (!projectRepository.archiveProject(folder)) throw new Error("Project registration archive failed");
          return { ok: true };
        });
      }),
  };

  // Gives the copy its own identity in the registry and in its document. All rows are written in
  // one transaction that ends with the document, so either everything is registered or nothing is.
  function registerCopy(
    document: ProjectDocument,
    { name, source, target, copy }: { name: string; source: string; target: string; copy: string },
    original: ProjectRecord,
  ): ProjectRecord {
    const { meta } = document;
    // The cover is taken out so that it can be put back with its new path, or left out altogether
    // when there is none.
    const { cover_image, ...kept } = meta;
    // A cover at "/a/old/cover.png" becomes "/a/new/cover.png" when "/a/old" is copied to
    // "/a/new". One that lies outside the project keeps its path.
    const coverImage = remapProjectFile(cover_image, source, target);
    // Identifies the new document. The project id is a separate one and comes from the
    // registration below.
    const id = randomUUID();
    const now = new Date().toISOString();
    return database.transaction((db) => {
      const registration = projectRepository.ensureProject({
        name,
        type: meta.type,
        localFingerprint: target,
        path: target,
        coverImage,
        logline: meta.logline,
        genre: meta.genre,
        writingStyle: meta.writing_style,
      });
      projectRepository.noteDocument(target, id);
      // Knowledge and material rows are tied to a project id, so they are copied from the
      // original's id to the new one.
      copyKnowledge(db, original.projectId, registration.projectId);
      materials.materialIndexer.copyMaterialRows(original.projectId, registration.projectId);
      // The later fields override what was taken over from the original: the copy starts at
      // version 0 with fresh times.
      const copiedMeta = {
        ...kept,
        ...(coverImage && { cover_image: coverImage }),
        id,
        name,
        project_id: registration.projectId,
        version: 0,
        created_at: now,
        updated_at: now,
      };
      // Writes into the unfinished copy, although the registration already names the target. The
      // renaming that follows brings the two together.
      projectDocuments.saveProject(copy, withMeta(document, copiedMeta));
      return registration;
    });
  }

  /** Whether the folder holds more than one project, or everything. */
  function isProtectedProjectPath(folder: string): boolean {
    // A path is its own parent only at the root of a file system, as with "/".
    return dirname(folder) === folder || isSafePath(folder, allowedPaths.getProjectsRoot());
  }
}

const refuse = (error: ProjectRefusal): RefusedLifecycleAnswer => ({ ok: false, error });

function normalizeProjectName(given: string): string | undefined {
  // The type is checked at run time because the name comes in through a channel. Outer spaces are
  // dropped, so " 长夜 " becomes "长夜" and a name of spaces alone is invalid.
  const name = typeof given === "string" ? given.trim() : "";
  return name === "" || findDiskNameViolation(name, { maxLength: NAME_MAX_LENGTH }) ? undefined : name;
}

/** Han characters take three bytes each, and no file system has room for so many. */
const folderNameOf = (name: string): string =>
  Buffer.byteLength(name) > LONGEST_FILE_NAME_BYTES ? sanitizeDiskName(name) : name;

function isFolder(path: string): boolean {
  // A missing path yields undefined and thus false. Other errors of the file system are thrown and
  // end up in the wrapper of the operation.
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
