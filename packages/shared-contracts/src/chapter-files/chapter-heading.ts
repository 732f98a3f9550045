import { stripChapterFrontmatter } from "./chapter-front-matter";

/** What a chapter is called in its own text: the first heading of the first level. */
export function chapterHeading(text: string): string | undefined {
  const line = /^#[^\S\r\n]+(\S.*)$/m.exec(stripChapterFrontmatter(text))?.[1];
  if (line === undefined) return undefined;
  const title = line.trimEnd().replace(/(?<=\s)#+$/, "");
  // A text cut out of another keeps that one in memory: here the whole chapter.
  return Array.from(title.trimEnd()).join("");
}
