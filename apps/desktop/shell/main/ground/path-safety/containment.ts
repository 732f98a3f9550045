import { readlinkSync, realpathSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { isSamePath } from "@tessary/desktop-agent";

/** Asks the system once. Node's own way looks at each folder on the path, for each of the thousands of files of a novel. */
const realPath = realpathSync.native;

/** More links in a row than this are a circle. */
const MAX_LINKS = 40;
/** No system takes a longer path, and every folder of it would have to be looked for. */
const MAX_PATH_LENGTH = 32_767;

/** The real path, links followed, of a file or folder that need not exist yet. */
export function realResolve(target: string): string {
  assertPath(target);
  const resolved = resolve(target);
  const missing: string[] = [];
  let current = resolved;
  let links = 0;
  for (;;) {
    try {
      return join(realPath(current), ...missing);
    } catch {
      // A link to a file that does not exist yet: writing to it would create that file.
      const linked = links < MAX_LINKS ? linkTarget(current) : undefined;
      if (linked !== undefined) {
        links++;
        current = linked;
        continue;
      }
      const parent = dirname(current);
      if (parent === current) return resolved;
      missing.unshift(basename(current));
      current = parent;
    }
  }
}

/** Whether `target` is `base` or lies below it, wherever links lead. */
export function isSafePath(base: string, target: string): boolean {
  return containsRealPath(base, realResolve(target));
}

/** The same for a target whose real path is known, when many bases are asked. */
export function containsRealPath(base: string, realTarget: string): boolean {
  const folder = realResolve(base);
  // As deep as the base: it is the same folder, or the target lies elsewhere.
  return isSamePath(folder, realTarget.split(sep).slice(0, folder.split(sep).length).join(sep));
}

export function assertWithinProject(projectDir: string, target: string): void {
  if (!isSafePath(projectDir, target)) throw new Error(`Path escapes project directory: ${resolve(target)}`);
}

/** Pages and models send what they like. An empty text would stand for the folder that the application was started in. */
function assertPath(given: unknown): void {
  if (typeof given === "string" && given !== "" && given.length <= MAX_PATH_LENGTH && !given.includes("\0")) return;
  throw new Error(`Not a path: ${JSON.stringify(given)?.slice(0, 100)}`);
}

function linkTarget(path: string): string | undefined {
  try {
    return resolve(realPath(dirname(path)), readlinkSync(path));
  } catch {
    return undefined;
  }
}
