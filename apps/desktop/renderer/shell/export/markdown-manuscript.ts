import { looksLikeTitle, readHeading, stripChapterFrontmatter } from "@tessary/shared-contracts";

export interface ManuscriptChapter {
  title: string;
  /** The Markdown of its files, with a blank line between them. */
  body: string;
}

export const buildMarkdownManuscript = (chapters: readonly ManuscriptChapter[]): string =>
  chapters
    .map(withTitleOnce)
    .map(({ title, body }) => withTitleLine(`# ${title}`, trimLayout(body)))
    .join("\n\n---\n\n");

export const withTitleLine = (titleLine: string, body: string): string =>
  body === "" ? titleLine : `${titleLine}\n\n${body}`;

/** The wide blanks before the first paragraph are its indentation and stay. */
export const trimLayout = (text: string): string => text.replace(/^[ \t\r\n]+/, "").replace(/[ \t\r\n]+$/, "");

/** A "#" alone on its line parts scenes and marks no heading. */
const LEADING_LINE = /^(?:[^\S\n]*\n)*[^\S\n]*(#{1,6}[^\S\n]+)?(\S[^\n]*)(?:\n(?:[^\S\n]*\n)*|$)/;

/** Without front matter. Where the text begins with its title, the longer one of the two counts: "风起" or "第一章 风起". */
export function withTitleOnce({ title: given, body }: ManuscriptChapter): ManuscriptChapter {
  const title = withoutEmphasis(given);
  const text = stripChapterFrontmatter(body);
  const [line = "", mark = "", written = ""] = LEADING_LINE.exec(text) ?? [];
  const heading = withoutEmphasis(
    mark ? written.replace(/\s*#*\s*$/, "").replace(/\\([!-/:-@[-`{-~])/g, "$1") : written.trim(),
  );
  // In texts from other programs it has another mark or none, and may as well be the first sentence.
  const isTitle = mark.trim() === "#" || heading === title.trim() || isHeadingOf(title.trim(), heading);
  if (!isTitle) return { title, body: text };
  if (title.includes(heading)) return { title, body: text.slice(line.length) };
  return heading.includes(title) ? { title: heading, body: text.slice(line.length) } : { title, body: text };
}

/** "3月5日 夜里下了雪。" is a sentence, also in a chapter called "雪". */
function isHeadingOf(title: string, line: string): boolean {
  const heading = readHeading(line);
  return heading?.title === title || (heading?.text.includes(title) === true && looksLikeTitle(line));
}

/** Many titles that come from Word are bold as a whole. */
const withoutEmphasis = (title: string): string => title.replace(/^(\*{1,3}|_{1,3})(?=[^\s*_])([^*_]+)\1$/, "$2");
