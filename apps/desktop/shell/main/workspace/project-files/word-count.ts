import { join } from "node:path";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import type { KnownTexts } from "./text-facts";

const DEEPEST_LEVEL = 10;
const PROSE_FILE = /\.(md|txt)$/i;

/** Counts the characters of a project's texts, without white space. */
export async function countWords(texts: KnownTexts, projectDir: string): Promise<number> {
  const files = proseFiles(projectDir);
  const facts = await texts.read(files);
  texts.forgetAllBut(files);
  return facts.reduce((total, text) => total + (text?.wordCount ?? 0), 0);
}

/** Every text of the work, however many a folder holds. What the author has brought in from others is not theirs. */
export function proseFiles(projectDir: string): string[] {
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
