import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { atomicWriteFileSync, makeHiddenFolder, readRegularFileSync } from "@tessary/desktop-agent";
import { errorMessage, type UnsavedText } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import { buildProjectPath, pathInProject } from "../../ground/path-safety/project-paths";
import type { ProjectRepository } from "../project-registry/project-repository";

const FOLDER = "unsaved";

export type UnsavedTexts = ReturnType<typeof createUnsavedTexts>;

/**
 * What the author has typed, for as long as it may not go into its file. It lies under the file's path in the project's
 * hidden folder; in the author's home while the project's disk is away, full or read-only, or the project has another
 * name by now.
 */
export function createUnsavedTexts(
  home: string,
  { projectRepository, log }: { projectRepository: Pick<ProjectRepository, "getProject">; log: Logger },
) {
  /** Throws when a received project leads elsewhere from there. */
  const folderOf = (projectDir: string): string => buildProjectPath(projectDir, `.brimel/${FOLDER}`);
  const homeFolder = (key: string): string =>
    join(home, ".brimel", FOLDER, createHash("sha256").update(key).digest("hex").slice(0, 16));
  const byPath = (projectDir: string): string => {
    // Texts of earlier starts lie there. So the name keeps its form, whatever else counts as the same path by now.
    const path = process.platform === "win32" ? resolve(projectDir).toLowerCase() : resolve(projectDir);
    return homeFolder(path);
  };
  /** A project that is moved or renamed outside the application takes its registration along. */
  const byRegistration = (projectDir: string): string | undefined => {
    const project = projectRepository.getProject(resolve(projectDir));
    return project && homeFolder(`${project.projectId} ${project.createdAt}`);
  };
  /** The window may still write under the former path when the project is registered under its new one. */
  const lastKnown = new Map<string, string>();
  const folderAtHome = (projectDir: string): string => {
    const folder = byRegistration(projectDir) ?? lastKnown.get(projectDir) ?? byPath(projectDir);
    lastKnown.set(projectDir, folder);
    return folder;
  };

  const keepInProject = (projectDir: string, copy: string, text: string) => {
    // A disk that is not connected leaves an empty folder in its place.
    if (listableEntries(projectDir).length === 0) throw new Error(`ENOENT: Project is not in its place: ${projectDir}`);
    const folders = relative(folderOf(projectDir), dirname(copy)).split(/[\\/]/).filter(Boolean);
    makeHiddenFolder(projectDir, FOLDER, ...folders);
    atomicWriteFileSync(copy, text);
  };

  const textsIn = (folder: string): UnsavedText[] => {
    if (!existsSync(folder)) return [];
    const files = readdirSync(folder, { recursive: true, withFileTypes: true });
    return files.flatMap((file) => {
      if (!file.isFile() || file.name.startsWith(".")) return [];
      const copy = join(file.parentPath, file.name);
      try {
        const text = readRegularFileSync(copy).toString("utf8");
        return { path: pathInProject(folder, copy), text };
      } catch (err) {
        log.warn({ copy, err }, "an unsaved text could not be read back");
        return [];
      }
    });
  };

  return {
    /** Null: it is no longer needed. */
    keep(projectDir: string, path: string, text: string | null): void {
      const copy = buildProjectPath(projectDir, `.brimel/${FOLDER}/${path}`);
      const inFolder = relative(folderOf(projectDir), copy);
      const copyAtHome = join(folderAtHome(projectDir), inFolder);
      if (text !== null) {
        try {
          keepInProject(projectDir, copy, text);
        } catch (error) {
          log.warn({ copy, err: errorMessage(error) }, "an unsaved text is kept in the author's home");
          mkdirSync(dirname(copyAtHome), { recursive: true });
          atomicWriteFileSync(copyAtHome, text);
          return;
        }
      } else rmSync(copy, { force: true });
      for (const former of [copyAtHome, join(byPath(projectDir), inFolder)]) rmSync(former, { force: true });
    },

    /** What a window that ended without a word has left. */
    list(projectDir: string): UnsavedText[] {
      // Whatever lies at home is newer: it goes as soon as there is a copy in the project again.
      const folders = new Set([folderOf(projectDir), byPath(projectDir), folderAtHome(projectDir)]);
      const texts = [...folders].flatMap(textsIn);
      return [...new Map(texts.map((text) => [text.path, text])).values()];
    },
  };
}
