import { existsSync } from "node:fs";
import { join, parse } from "node:path";

/** The first path in the folder that nothing has yet: the name itself, else with "-1", "-2" and so on before its extension. */
export function uniquePath(folder: string, name: string): string {
  const { name: stem, ext } = parse(name);
  let path = join(folder, name);
  for (let count = 1; existsSync(path); count++) path = join(folder, `${stem}-${count}${ext}`);
  return path;
}
