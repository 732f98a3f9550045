import { realpath } from "node:fs/promises";
import { isAbsolute, relative, sep } from "node:path";

/** Whether the path names the folder itself or something in it. Links are not followed. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return !isAbsolute(way) && way.split(sep)[0] !== "..";
}

/** The same, wherever links lead. What is not there counts by its name. */
export async function isReallyInside(folder: string, path: string): Promise<boolean> {
  try {
    return isInside(...(await Promise.all([realpath(folder), realpath(path)])));
  } catch {
    return isInside(folder, path);
  }
}
