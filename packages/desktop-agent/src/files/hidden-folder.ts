import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";

/**
 * A folder inside the project's hidden one, made when it is missing. It fails when the project is gone: work that ends
 * after its project was deleted must not bring the folder back.
 */
export function makeHiddenFolder(projectPath: string, ...names: readonly string[]): string {
  let folder = projectPath;
  for (const name of [".brimel", ...names]) {
    folder = join(folder, name);
    if (!existsSync(folder)) mkdirSync(folder);
  }
  return folder;
}
