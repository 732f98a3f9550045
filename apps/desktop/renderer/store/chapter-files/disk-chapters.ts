import {
  type ChapterOrderingEntry,
  type FolderEntry,
  frontmatterOrder,
  withoutByteOrderMark,
} from "@tessary/shared-contracts";
import { normalizeRelativePath } from "../project/project-paths";
import { stripFrontmatter } from "./front-matter";

const CHAPTERS_FOLDER = "chapters";
const CHAPTER_ENDING = /\.md$/i;

export interface ChapterFile {
  fileName: string;
  /** Inside the project folder. */
  contentFile: string;
}

/** What a chapter's file says of it. */
export interface DiskChapter extends ChapterFile, ChapterOrderingEntry {
  /** The file's name without its ending. */
  id: string;
  /** The heading, or the file's name. */
  title: string;
  /** The title before the file was last changed in this window's time. */
  formerTitle?: string;
  /** Characters without white space; absent for a file without content. */
  wordCount?: number;
}

/** From a listing of the project folder that is two levels deep. Deeper folders hold no chapters. */
export function collectChapterFiles(entries: readonly FolderEntry[]): ChapterFile[] {
  const folder = entries.find(({ path, isDir }) => isDir && normalizeRelativePath(path) === CHAPTERS_FOLDER);
  const files = folder?.children?.filter(({ name, isDir }) => !isDir && CHAPTER_ENDING.test(name)) ?? [];
  return files.map(({ name, path }) => {
    const contentFile = normalizeRelativePath(path);
    const isInside = contentFile.startsWith(`${CHAPTERS_FOLDER}/`);
    return { fileName: name, contentFile: isInside ? contentFile : `${CHAPTERS_FOLDER}/${name}` };
  });
}

export function chapterFromDiskFile(fileName: string, contentFile: string, content: string | null): DiskChapter {
  const id = fileName.replace(CHAPTER_ENDING, "");
  const chapter = { id, fileName, contentFile, title: id, explicitOrder: null };
  if (!content) return chapter;
  const text = withoutByteOrderMark(content);
  return {
    ...chapter,
    title: firstHeading(text) ?? id,
    explicitOrder: frontmatterOrder(text),
    wordCount: text.replace(/\s+/g, "").length,
  };
}

/** What a chapter is called in its own text. */
export function firstHeading(text: string): string | undefined {
  const line = /^#[^\S\r\n]+(\S.*)$/m.exec(stripFrontmatter(text))?.[1];
  if (line === undefined) return undefined;
  const title = line.trimEnd().replace(/(?<=\s)#+$/, "");
  // A text cut out of another keeps that one in memory: here the whole chapter.
  return Array.from(title.trimEnd()).join("");
}
