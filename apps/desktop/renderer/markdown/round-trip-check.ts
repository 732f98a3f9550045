import { stripChapterFrontmatter } from "@tessary/shared-contracts";
import { htmlToMarkdown, markdownToHtml } from "./editor-markdown";
import { FOREIGN_ELEMENTS } from "./html-elements";

const IMAGE = /!\[[^\]]*\]\([^)]*\)/;
const RAW_HTML = new RegExp(`</?(?:${FOREIGN_ELEMENTS.join("|")})\\b[^>]*>`, "gi");
/** Line breaks count as white space, so neighbouring delimiter rows are one stretch. */
const TABLE_RULING = /^(?=[^\n]*\|)[\s:|-]+$/gm;

/** Whether the rich-text editor would lose something of this file: pictures, tables, or tags of other elements. */
export function isMarkdownRoundTripLossy(markdown: string | null | undefined): boolean {
  if (!markdown) return false;
  const body = stripChapterFrontmatter(markdown);
  if (IMAGE.test(stripCodeSpans(body))) return true;
  const present = [countRawTags, countTableDelimiters].filter((count) => count(body) > 0);
  if (present.length === 0) return false; // as in most chapters, which need not be converted then
  const returned = htmlToMarkdown(markdownToHtml(body));
  return present.some((count) => count(body) > count(returned));
}

const countRawTags = (text: string) => countMatches(text, RAW_HTML);
const countTableDelimiters = (text: string) =>
  (text.match(TABLE_RULING) ?? []).filter((stretch) => stretch.includes("-")).length;

export function stripCodeSpans(markdown: string): string {
  return markdown
    .replace(/```[\s\S]*?```/g, "")
    .replace(/~~~[\s\S]*?~~~/g, "")
    .replace(/`[^`\n]+`/g, "");
}

export function countMatches(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}
