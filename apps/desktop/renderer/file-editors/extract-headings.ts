import { getFrontmatterBlock } from "../store/chapter-files/front-matter";

export interface OutlineHeading {
  /** From 1 to 6. */
  level: number;
  text: string;
  /** Of the text, from 0. */
  line: number;
}

const HEADING = /^(#{1,6})\s+(.+)/;

/** Every line that looks like a heading, also in code. In front matter it is a comment. */
export function extractHeadings(content: string): OutlineHeading[] {
  const firstLine = getFrontmatterBlock(content).split("\n").length - 1;
  const headings: OutlineHeading[] = [];
  // At each pause in the typing, over every line of a long chapter.
  content.split("\n").forEach((text, line) => {
    const [, marks, title] = (text.startsWith("#") && line >= firstLine && HEADING.exec(text)) || [];
    if (marks && title) headings.push({ level: marks.length, text: title.trim(), line });
  });
  return headings;
}
