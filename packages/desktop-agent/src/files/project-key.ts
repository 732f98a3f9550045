import { lstatSync } from "node:fs";
import { posix, win32 } from "node:path";

/** The key of tables that hold one entry a project: two ways to write one folder's path give one key. */
export function normalizeProjectKey(path: string, platform: NodeJS.Platform = process.platform): string {
  const absolute = absolutePath(path, platform);
  return platform === "linux" ? absolute : asLooselyNamed(absolute);
}

/**
 * Whether both paths name one file or folder. Links are not followed. Windows and macOS take no notice of letter case, yet
 * each disk can do as it likes. So where nothing else differs the disk is asked: of two files that pass for one, the second
 * would replace the first.
 */
export function isSamePath(one: string, other: string, platform: NodeJS.Platform = process.platform): boolean {
  const [a, b] = [absolutePath(one, platform), absolutePath(other, platform)];
  if (a === b) return true;
  if (asLooselyNamed(a) !== asLooselyNamed(b)) return false;
  const [first, second] = [identityOf(a), identityOf(b)];
  return first === undefined && second === undefined ? platform !== "linux" : first === second;
}

const absolutePath = (path: string, platform: NodeJS.Platform): string =>
  (platform === "win32" ? win32 : posix).resolve(path);

/** macOS also takes "é" for the same name whether it is one character or two. */
const asLooselyNamed = (path: string): string => path.normalize("NFC").toLowerCase();

/** Undefined where nothing is, or nothing can be seen. */
function identityOf(path: string): string | undefined {
  try {
    const { dev, ino } = lstatSync(path, { bigint: true });
    return `${dev} ${ino}`;
  } catch {
    return undefined;
  }
}
