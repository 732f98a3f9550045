import { randomUUID } from "node:crypto";
import { mkdirSync, renameSync } from "node:fs";
import { copyFile, rm } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { Dialogs } from "@tessary/desktop-host";
import { uniquePath } from "./path-safety/free-name";

/**
 * The files that the author picks, without those of another kind: the dialog only proposes the extensions. They are
 * given with their dots, in small letters.
 */
export async function pickFilesOfKind(
  dialogs: Dialogs,
  extensions: readonly string[],
  { several }: { several: boolean },
): Promise<string[]> {
  const picked = await dialogs.pickFiles({ extensions: extensions.map((extension) => extension.slice(1)), several });
  return picked.filter((path) => extensions.includes(extname(path).toLowerCase()));
}

/** Copies a file under this name, in place of one that has it. */
export function copyFileInto(folder: string, source: string, name: string): Promise<string> {
  mkdirSync(folder, { recursive: true });
  return copyWhole(folder, source, () => join(folder, name));
}

/** Copies a file under its own name, or under the next one that is free. */
export function copyFileBeside(folder: string, source: string): Promise<string> {
  return copyWhole(folder, source, () => uniquePath(folder, basename(source)));
}

/**
 * Nobody sees half a copy. Its place is chosen when it is whole, since another copy may have come in meanwhile. The folder
 * exists already: one that is gone may have been moved with its project, and would come back beside it.
 */
export async function copyWhole(folder: string, source: string, choosePlace: () => string): Promise<string> {
  const arriving = join(folder, `.import-${randomUUID()}`);
  try {
    await copyFile(source, arriving);
    const target = choosePlace();
    renameSync(arriving, target);
    return target;
  } finally {
    await rm(arriving, { force: true });
  }
}
