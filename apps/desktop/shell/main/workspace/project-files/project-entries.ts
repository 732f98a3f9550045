import { existsSync, lstatSync, mkdirSync, renameSync, unlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { atomicWriteFileSync, isSamePath } from "@tessary/desktop-agent";
import { findDiskNameViolation } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { isSafePath } from "../../ground/path-safety/containment";
import { assertNotManaged, buildProjectPath, isManagedPath } from "../../ground/path-safety/project-paths";
import type { ProjectWatcher } from "../folder-watching/project-watcher";
import { findProjectRootFor, isProjectRoot } from "../local-history/find-project-root";
import { snapshotToLocalHistory, snapshotTreeToLocalHistory } from "../local-history/local-history";
import type { ProjectRepository } from "../project-registry/project-repository";
import { registeredProjectId } from "../tool-calls/registered-project";
import { chapterIdOfChapterFilePath, keepsName } from "./chapter-file-path";
import { type ChapterDocuments, episodesToldIn, renameWithRecord } from "./chapter-records";
import { holdsOneOf, inFormOf, readFormerFile, stateOfFile } from "./former-text";

export interface ProjectEntriesNeeds {
  allowedPaths: Pick<AllowedPaths, "getProjectsRoot">;
  projectRepository: Pick<ProjectRepository, "getProject" | "listProjects">;
  projectWatcher: Pick<ProjectWatcher, "registerSelfWrite">;
  projectDocuments: ChapterDocuments;
  /** Takes what a deleted chapter has told out of the story's ledgers. */
  forgetChapter(projectId: string, episodeId: string): void;
  log: Logger;
  /** Never fails. */
  followRenamedPictures(projectDir: string, from: string, to: string): Promise<void>;
  /** Marks who appears in the chapter as read from an older text. Never fails. */
  degradeMentionLedgerForChapterFile?(projectDir: string, chapterId: string): Promise<void>;
}

/**
 * What the author does with the files and folders of the project tree. Answers false for what is not allowed, and throws
 * what the file system refuses. Paths are checked before they come here.
 */
export function createProjectEntries(needs: ProjectEntriesNeeds) {
  const { allowedPaths, projectRepository, projectWatcher, projectDocuments, forgetChapter, log } = needs;

  /** Whole projects go only the way that keeps their registration in step and leads through the system's trash. */
  const mustStay = (path: string): boolean => {
    const target = resolve(path);
    if (isManagedPath(target) || dirname(target) === target) return true;
    const projects = projectRepository.listProjects().map((project) => project.path);
    return [allowedPaths.getProjectsRoot(), ...projects].some((folder) => isSafePath(target, folder));
  };

  /** A project that was moved or deleted while it was open must not come back as a folder with a single chapter in it. */
  const makeFolder = (folder: string): void => {
    let existing = resolve(folder);
    const assertNotAway = () => {
      if (projectRepository.getProject(existing)) throw new Error(`ENOENT: Project is not in its place: ${existing}`);
    };
    for (; !existsSync(existing); existing = dirname(existing)) assertNotAway();
    // A disk that is not connected leaves an empty folder in its place.
    if (existing !== resolve(folder) && !isProjectRoot(existing)) assertNotAway();
    mkdirSync(folder, { recursive: true });
  };

  /** What the story has learned from deleted chapters is true no more. */
  const deleteWithLedgers = async (projectDir: string, path: string, remove: () => void | Promise<void>) => {
    const projectId = registeredProjectId(projectRepository, projectDir);
    const episodeIds = projectId === undefined ? [] : await episodesToldIn(projectDocuments, projectDir, path);
    await remove();
    for (const episodeId of episodeIds) {
      try {
        if (projectId !== undefined) forgetChapter(projectId, episodeId);
      } catch (err) {
        log.warn({ projectDir, episodeId, err }, "the ledgers still tell of a deleted chapter");
      }
    }
  };

  return {
    async deleteEntry(path: string): Promise<boolean> {
      if (mustStay(path) || isProjectRoot(path)) return false;
      const projectRoot = findProjectRootFor(path);
      const remove = () => rm(path, { recursive: true });
      if (projectRoot) {
        const snapshot = lstatSync(path).isDirectory() ? snapshotTreeToLocalHistory : snapshotToLocalHistory;
        await snapshot(projectRoot, path);
        await deleteWithLedgers(projectRoot, path, remove);
      } else await remove();
      return true;
    },

    async renameEntry(from: string, to: string): Promise<boolean> {
      const projectRoot = findProjectRootFor(from);
      if (mustStay(from) || isManagedPath(to) || keepsName(from, projectRoot)) return false;
      if (existsSync(to) && !isSamePath(from, to)) return false;
      const rename = () => renameSync(from, to);
      if (projectRoot) {
        await renameWithRecord(projectDocuments, projectRoot, [from, to], rename);
        // The author does not wait for the search.
        void needs.followRenamedPictures(projectRoot, from, to);
      } else rename();
      return true;
    },

    createEntry(path: string, isDir: boolean): boolean {
      const name = basename(path);
      if (name === "" || name === "." || name.includes("..") || findDiskNameViolation(name)) return false;
      if (isManagedPath(path) || existsSync(path)) return false;
      makeFolder(isDir ? path : dirname(path));
      if (!isDir) atomicWriteFileSync(path, "");
      return true;
    },

    /**
     * The page's save. It holds the new text already, so no event tells it of the change. `expectedText` is the
     * fingerprint of what the page takes the file to hold: false when another program has put something else there.
     */
    writeFile(path: string, content: string, expectedText?: string): boolean {
      if (typeof content !== "string" || isManagedPath(path)) return false;
      const former = readFormerFile(path);
      if (typeof expectedText === "string" && !holdsOneOf(former.bytes, expectedText, content)) return false;
      makeFolder(dirname(path));
      const text = inFormOf(former.bytes, content);
      const projectRoot = findProjectRootFor(path);
      // A page that names no text replaces one that it has not gone on from, and a copy of some minutes ago may lack that.
      const nextContent = typeof expectedText === "string" ? text : undefined;
      if (projectRoot) snapshotToLocalHistory(projectRoot, path, nextContent);
      atomicWriteFileSync(path, text, "utf8", (written) => {
        // A slow disk takes a while for the new text, and another program may save meanwhile.
        if (typeof expectedText === "string" && stateOfFile(path) !== former.state) {
          throw new Error(`Another program changed the file during the save: ${path}`);
        }
        projectWatcher.registerSelfWrite(path, written);
      });
      const chapterId = projectRoot && chapterIdOfChapterFilePath(resolve(path), projectRoot);
      // The author does not wait for it.
      if (chapterId) void needs.degradeMentionLedgerForChapterFile?.(projectRoot, chapterId);
      return true;
    },

    /** Answers the full path of the new place, and throws when it is taken. */
    moveProjectFile(projectDir: string, fromRelativePath: string, toRelativePath: string): string {
      const from = buildProjectPath(projectDir, fromRelativePath);
      const to = buildProjectPath(projectDir, toRelativePath);
      assertNotManaged(from);
      assertNotManaged(to);
      if (!existsSync(from)) throw new Error(`There is nothing to move: ${from}`);
      if (existsSync(to) && !isSamePath(from, to)) throw new Error(`Move target already exists: ${to}`);
      makeFolder(dirname(to));
      renameSync(from, to);
      return to;
    },

    async deleteProjectFile(projectDir: string, path: string): Promise<boolean> {
      if (isManagedPath(path)) return false;
      if (!existsSync(path)) return true;
      snapshotToLocalHistory(projectDir, path);
      await deleteWithLedgers(projectDir, path, () => unlinkSync(path));
      return true;
    },
  };
}
