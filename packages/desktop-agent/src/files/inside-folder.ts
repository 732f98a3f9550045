import { isAbsolute, relative, sep } from "node:path";

/** Whether the path names the folder itself or something in it. Links are not followed. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return !isAbsolute(way) && way.split(sep)[0] !== "..";
}
