import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { makeHiddenFolder } from "@tessary/desktop-agent";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";

const MOST_FILES = 50;

/** Where the pictures of research lie in a project. Fails when the project is gone. */
export function makeMediaFolder(projectDir: string): string {
  assertProjectFolder(projectDir);
  const folder = makeHiddenFolder(projectDir, "research-media");
  assertWithinProject(projectDir, folder);
  return folder;
}

/** Lets the oldest files go. Never fails: more files than wanted are no harm. */
export async function pruneMediaDir(folder: string): Promise<void> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    const paths = entries.filter((entry) => entry.isFile()).map(({ name }) => join(folder, name));
    if (paths.length <= MOST_FILES) return;
    const files = await Promise.all(paths.map(async (path) => ({ path, time: (await stat(path)).mtimeMs })));
    files.sort((a, b) => a.time - b.time);
    await Promise.allSettled(files.slice(0, -MOST_FILES).map(({ path }) => rm(path)));
  } catch {
    // The next picture tries again.
  }
}
