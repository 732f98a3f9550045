import { lstatSync, realpathSync } from "node:fs";
import { cp } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";

/** Versions, conversations, runs and unfinished changes belong to the original. From the project folder on, in lower case. */
const COPY_EXCLUDED_PATHS = [
  ".git",
  ".brimel/sessions",
  ".brimel/proposals",
  ".brimel/artifacts",
  ".brimel/history",
  ".brimel/restore",
  ".brimel/unfinished-save",
  ".brimel/unsaved",
];

export async function copyProject(source: string, target: string): Promise<void> {
  const folder = realpathSync(source);
  await cp(folder, target, {
    recursive: true,
    errorOnExist: true,
    force: false,
    filter: (path) => isCopied(relative(folder, path), path),
  });
}

/** A file's path in the copy, when it lies inside the original; any other value as it is. */
export function remapProjectFile(file: string | undefined, source: string, target: string): string | undefined {
  if (!file || !isAbsolute(file)) return file;
  const path = relative(source, file);
  return path === "" || path.split(sep)[0] === ".." || isAbsolute(path) ? file : join(target, path);
}

function isCopied(path: string, fullPath: string): boolean {
  const name = path.replaceAll(sep, "/").toLowerCase();
  if (COPY_EXCLUDED_PATHS.some((excluded) => name === excluded || name.startsWith(`${excluded}/`))) return false;
  try {
    // A link could lead anywhere, and would make the copy depend on the original.
    const stats = lstatSync(fullPath);
    return stats.isFile() || stats.isDirectory();
  } catch {
    return false;
  }
}
