/** The window's form of a path: main process and system may write "\", tabs and joins have "/". */
export const normalizePath = (path: string): string => path.replaceAll("\\", "/");

export const normalizeRelativePath = (path: string): string => normalizePath(path).replace(/^\/+/, "");

/** What stands behind the last separator of either kind. */
export const baseName = (path: string): string =>
  path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);

/** Letter case counts, except on drives, which are known by a letter. */
export function normalizeProjectPathForCompare(path: string): string {
  const slashed = normalizePath(path);
  const trimmed = slashed.length > 1 && slashed.endsWith("/") ? slashed.slice(0, -1) : slashed;
  return /^[a-z]:/i.test(trimmed) ? trimmed.toLowerCase() : trimmed;
}

/** For paths that the main process reports. What the window itself remembers is compared letter for letter. */
export function sameProjectPath(a: string | null | undefined, b: string | null | undefined): boolean {
  if (!a || !b) return a === b;
  return normalizeProjectPathForCompare(a) === normalizeProjectPathForCompare(b);
}
