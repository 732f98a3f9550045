import { resolve } from "node:path";

/** The key of tables that hold one entry a project: two ways to write one folder's path give one key. */
export function normalizeProjectKey(path: string): string {
  const absolute = resolve(path);
  return process.platform === "win32" ? absolute.toLowerCase() : absolute;
}
