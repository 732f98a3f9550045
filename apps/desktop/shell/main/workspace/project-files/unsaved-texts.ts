import { existsSync, readdirSync, rmSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { atomicWriteFileSync, makeHiddenFolder, readRegularFileSync } from "@tessary/desktop-agent";
import type { UnsavedText } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { buildProjectPath, pathInProject } from "../../ground/path-safety/project-paths";

const FOLDER = "unsaved";

/** Throws when a received project leads elsewhere from there. */
const folderOf = (projectDir: string): string => buildProjectPath(projectDir, `.brimel/${FOLDER}`);

/**
 * Keeps what the author has typed, for as long as it may not go into its file, under the file's path in the hidden folder.
 * Null: it is no longer needed.
 */
export function keepUnsavedText(projectDir: string, path: string, text: string | null): void {
  const copy = buildProjectPath(projectDir, `.brimel/${FOLDER}/${path}`);
  if (text === null) {
    rmSync(copy, { force: true });
    return;
  }
  const folders = relative(folderOf(projectDir), dirname(copy)).split(/[\\/]/).filter(Boolean);
  makeHiddenFolder(projectDir, FOLDER, ...folders);
  atomicWriteFileSync(copy, text);
}

/** What a window that ended without a word has left. */
export function listUnsavedTexts(projectDir: string, log: Logger): UnsavedText[] {
  const folder = folderOf(projectDir);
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
}
