import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";

/**
 * The Markdown files of a folder and of all folders below it, through links as well, each folder once: links may lead in
 * a circle. `onUnreadable` hears of folders that are there and cannot be read.
 */
export async function listMdFilesIn(
  folder: string,
  onUnreadable: (folder: string, error: unknown) => void,
): Promise<string[]> {
  const visited = new Set<string>();

  const namesIn = async (dir: string): Promise<string[]> => {
    try {
      const realDir = await realpath(dir);
      if (visited.has(realDir)) return [];
      visited.add(realDir);
      return await readdir(dir);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") onUnreadable(dir, error);
      return [];
    }
  };

  const walk = async (dir: string): Promise<string[]> => {
    const files: string[] = [];
    for (const name of await namesIn(dir)) {
      const path = join(dir, name);
      const status = await stat(path).catch(() => undefined);
      if (status?.isDirectory()) files.push(...(await walk(path)));
      else if (status?.isFile() && /\.md$/i.test(name)) files.push(path);
    }
    return files;
  };
  return walk(folder);
}
