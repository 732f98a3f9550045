import { existsSync, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { assertWithinProject, realResolve } from "./containment";

/** The full path of a file that a page or an agent names from the project folder on; throws when it leads out. */
export function buildProjectPath(projectDir: string, relativePath: string): string {
  const path = join(projectDir, normalizeRelativePath(relativePath));
  assertWithinProject(projectDir, path);
  return path;
}

/** A project that was just deleted must not come back as a folder with a single picture or conversation in it. */
export function assertProjectFolder(projectDir: string): void {
  if (existsSync(projectDir) && statSync(projectDir).isDirectory() && !isManagedPath(projectDir)) return;
  throw new Error(`ENOENT: Project folder not found: ${projectDir}`);
}

function normalizeRelativePath(relativePath: unknown): string {
  const path = typeof relativePath === "string" ? relativePath.replaceAll("\\", "/").replace(/^\/+/, "") : "";
  if (path === "" || path.split("/").includes("..")) throw new Error("Invalid relative path");
  return path;
}

/** The path of a file in the form in which pages hold it: from the project folder on, beginning with "/". */
export function pathInProject(projectDir: string, fullPath: string): string {
  return toRelPath(relative(projectDir, fullPath));
}

/** The same for a path that leads from the project folder on already. */
export function toRelPath(filename: string): string {
  return `/${filename.replaceAll("\\", "/").replace(/^\/+/, "")}`;
}

/** The project document changes only through the operations that know its records. */
export function isManagedProjectDocumentPath(filePath: string): boolean {
  return basename(filePath).toLowerCase() === "project.yaml";
}

function assertNotManagedProjectDocument(filePath: string): void {
  if (!isManagedProjectDocumentPath(filePath)) return;
  throw new Error("Managed project document must be changed through structured project APIs");
}

/**
 * The author's versions and local history, and what is on its way into the author's files. Git programs also run what
 * lies in ".git".
 */
const EARLIER_WORK = /[\\/](\.git([\\/]|$)|\.brimel([\\/](history|restore|unfinished-save|unsaved)([\\/]|$)|$))/i;

/** Wherever links lead. */
export function isEarlierWork(filePath: string): boolean {
  const path = resolve(filePath);
  return EARLIER_WORK.test(path) || EARLIER_WORK.test(join(realResolve(dirname(path)), basename(path)));
}

/** Whether only operations made for the file may write, move or delete it. */
export function isManagedPath(filePath: string): boolean {
  return isManagedProjectDocumentPath(filePath) || isEarlierWork(filePath);
}

export function assertNotManaged(filePath: string): void {
  assertNotManagedProjectDocument(filePath);
  if (isManagedPath(filePath)) throw new Error(`Versions and local history cannot be changed as files: ${filePath}`);
}
