import { existsSync } from "node:fs";
import { join, parse } from "node:path";

/** The first path in the folder that nothing has yet: the name itself, else with "-1", "-2" and so on before its extension. */
export function uniquePath(folder: string, name: string): string {
  const { name: stem, ext } = parse(name);
  let path = join(folder, name);
  for (let count = 1; existsSync(path); count++) path = join(folder, `${stem}-${count}${ext}`);
  return path;
}

/**
 * The path with the time of now in its name. Two files of one millisecond would replace each other, so the later one takes
 * the next free moment.
 */
export function unusedStampedPath(pathWith: (stamp: string) => string): string {
  for (let moment = Date.now(); ; moment++) {
    const path = pathWith(stampOf(moment));
    if (!existsSync(path)) return path;
  }
}

/** In UTC: such names sort by time, and every file system takes them. */
export const stampOf = (moment: number): string => new Date(moment).toISOString().replace(/[:.]/g, "-");
