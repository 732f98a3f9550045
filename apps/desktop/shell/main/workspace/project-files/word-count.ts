import { stat } from "node:fs/promises";
import { join } from "node:path";
import { decodeFileToUtf8, readRegularFile } from "@tessary/desktop-agent";
import { listableEntries } from "../../ground/path-safety/folder-listing";

const DEEPEST_LEVEL = 10;
/** A long work has more files than the system lets one process hold open. */
const FILES_AT_ONCE = 64;
const PROSE_FILE = /\.(md|txt)$/i;

/** Counts the characters of a project's texts. Files that did not change since the last count are not read again. */
export function createWordCount() {
  const countByFile = new Map<string, { modified: number; count: number }>();

  const countFile = async (file: string): Promise<number> => {
    try {
      const { mtimeMs: modified } = await stat(file);
      const known = countByFile.get(file);
      if (known?.modified === modified) return known.count;
      const count = decodeFileToUtf8(await readRegularFile(file)).replace(/\s+/g, "").length;
      countByFile.set(file, { modified, count });
      return count;
    } catch {
      // Deleted or locked since the folder was listed: the others still count.
      return 0;
    }
  };

  return async (projectDir: string): Promise<number> => {
    const files = proseFiles(projectDir);
    let total = 0;
    const waiting = files.values();
    const countWaiting = async () => {
      for (const file of waiting) {
        const count = await countFile(file);
        total += count;
      }
    };
    await Promise.all(Array.from({ length: FILES_AT_ONCE }, countWaiting));

    if (countByFile.size > files.length) {
      const current = new Set(files);
      for (const file of countByFile.keys()) if (!current.has(file)) countByFile.delete(file);
    }
    return total;
  };
}

/** Every text of the work, however many a folder holds. What the author has brought in from others is not theirs. */
function proseFiles(projectDir: string): string[] {
  const notTheirs = ["inbox", "materials"].map((name) => join(projectDir, name));
  const visit = (folder: string, level: number): string[] => {
    if (level > DEEPEST_LEVEL || notTheirs.includes(folder)) return [];
    return listableEntries(folder).flatMap((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return visit(path, level + 1);
      return PROSE_FILE.test(entry.name) ? [path] : [];
    });
  };
  return visit(projectDir, 1);
}
