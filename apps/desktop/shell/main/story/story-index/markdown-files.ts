import type { Dirent } from "node:fs";
import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isSafePath } from "../../ground/path-safety/containment";

/**
 * The Markdown files of a folder and of all folders below it, each folder once: links may lead in a circle. What lies
 * outside `root` stays out, since it is not the story's and its text would go to models. `onUnreadable` hears of folders
 * that are there and cannot be read.
 */
export async function listMdFilesIn(
  root: string,
  folder: string,
  onUnreadable: (folder: string, error: unknown) => void,
): Promise<string[]> {
  const visited = new Set<string>();

  const entriesOf = async (dir: string): Promise<Dirent[]> => {
    try {
      const realDir = await realpath(dir);
      if (visited.has(realDir) || !isSafePath(root, realDir)) return [];
      visited.add(realDir);
      return await readdir(dir, { withFileTypes: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") onUnreadable(dir, error);
      return [];
    }
  };

  const walk = async (dir: string): Promise<string[]> => {
    const files: string[] = [];
    for (const entry of await entriesOf(dir)) {
      const path = join(dir, entry.name);
      const isLink = entry.isSymbolicLink();
      const target = isLink ? await stat(path).catch(() => undefined) : entry;
      if (target?.isDirectory()) files.push(...(await walk(path)));
      else if (target?.isFile() && /\.md$/i.test(entry.name) && (!isLink || isSafePath(root, path))) files.push(path);
    }
    return files;
  };
  return walk(folder);
}
