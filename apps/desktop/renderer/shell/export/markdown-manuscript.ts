import { stripChapterFrontmatter } from "@tessary/shared-contracts";

export interface ManuscriptChapter {
  title: string;
  /** The Markdown of its files, with a blank line between them. */
  body: string;
}

export const buildMarkdownManuscript = (chapters: readonly ManuscriptChapter[]): string =>
  chapters
    .map(({ title, body }) => withTitleLine(`# ${title}`, trimLayout(stripLeadingHeading(body, title))))
    .join("\n\n---\n\n");

export const withTitleLine = (titleLine: string, body: string): string =>
  body === "" ? titleLine : `${titleLine}\n\n${body}`;

/** The wide blanks before the first paragraph are its indentation and stay. */
export const trimLayout = (text: string): string => text.replace(/^[ \t\r\n]+/, "").replace(/[ \t\r\n]+$/, "");

/** A "#" alone on its line parts scenes and is no heading. */
const LEADING_HEADING = /^(?:[^\S\n]*\n)*#[^\S\n]+(\S[^\n]*)(?:\n(?:[^\S\n]*\n)*|$)/;

/** The chapter's text without front matter and without a heading that says what its title says. */
export function stripLeadingHeading(body: string, title: string): string {
  const text = stripChapterFrontmatter(body);
  const [line, written = ""] = LEADING_HEADING.exec(text) ?? [];
  if (line === undefined) return text;
  const heading = written.replace(/\s*#*\s*$/, "").replace(/\\([!-/:-@[-`{-~])/g, "$1");
  return title.includes(heading) || heading.includes(title) ? text.slice(line.length) : text;
}
