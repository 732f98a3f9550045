/*
 * Lists the folder, has the known texts give the facts of each file, and joins both by position
 * into chapters.
 */
import { join } from "node:path";
import type { DiskChapter } from "@tessary/shared-contracts";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import type { KnownTexts } from "./text-facts";

const CHAPTERS_FOLDER = "chapters";
const CHAPTER_ENDING = /\.md$/i;

/** The Markdown files right in the project's folder of chapters, or one of them. Deeper folders hold none. */
export async function readChapters(
  texts: KnownTexts,
  projectDir: string,
  contentFile?: string,
): Promise<DiskChapter[]> {
  const folder = join(projectDir, CHAPTERS_FOLDER);
  // Sorted by name alone: `explicitOrder` is handed on and not applied here.
  const fileNames = listableEntries(folder)
    .filter((entry) => !entry.isDirectory() && CHAPTER_ENDING.test(entry.name))
    .map(({ name }) => name)
    .filter((name) => contentFile === undefined || contentFileOf(name) === contentFile)
    .sort();
  // The answers come in the order of the names, with undefined for an unreadable file, so `place`
  // fits both lists.
  const facts = await texts.read(fileNames.map((name) => join(folder, name)));
  return fileNames.map((fileName, place) => {
    const id = fileName.replace(CHAPTER_ENDING, "");
    // Without a heading the id is the title, as for an unreadable file.
    const { title = id, order = null, wordCount } = facts[place] ?? {};
    const chapter = { id, fileName, contentFile: contentFileOf(fileName), title, explicitOrder: order };
    // An empty file has facts but no `wordCount`, so it gets neither key.
    return { ...chapter, ...(wordCount !== undefined && { wordCount }), ...(!facts[place] && { isUnread: true }) };
  });
}

const contentFileOf = (fileName: string): string => `${CHAPTERS_FOLDER}/${fileName}`;
