import { basename, join, relative, resolve } from "node:path";
import { assertWithinProject } from "../path-safety/containment";
import { toRelPath } from "../tool-events/project-watcher";

/** The full path of a file that a page or an agent names from the project folder on; throws when it leads out. */
export function buildProjectPath(projectDir: string, relativePath: string): string {
  const path = join(projectDir, normalizeRelativePath(relativePath));
  assertWithinProject(projectDir, path);
  return path;
}

export function normalizeRelativePath(relativePath: string): string {
  const path = relativePath.replaceAll("\\", "/").replace(/^\/+/, "");
  if (path === "" || path.split("/").includes("..")) throw new Error("Invalid relative path");
  return path;
}

/** The path of a file in the form in which pages hold it: from the project folder on, beginning with "/". */
export function pathInProject(projectDir: string, fullPath: string): string {
  return toRelPath(relative(projectDir, fullPath));
}

/** The project document changes only through the operations that know its records. */
export function isManagedProjectDocumentPath(filePath: string): boolean {
  return basename(filePath).toLowerCase() === "project.yaml";
}

export function assertNotManagedProjectDocument(filePath: string): void {
  if (!isManagedProjectDocumentPath(filePath)) return;
  throw new Error("Managed project document must be changed through structured project APIs");
}

/** Whether both paths name one file: Windows and macOS take no notice of letter case. */
export function isSameFile(one: string, other: string): boolean {
  const [a, b] = [resolve(one), resolve(other)];
  return a === b || (process.platform !== "linux" && a.toLowerCase() === b.toLowerCase());
}
