import { converter } from "./editor-converter";
import { BLOCK_END, EMPTY_PARAGRAPH, holdWhiteSpace } from "./held-characters";
import { isEditorTag } from "./html-elements";
import { reader } from "./markdown-reader";
import { settleMarks } from "./prose-escapes";

/** Line feeds of the reader's own, between blocks. */
const BETWEEN_BLOCKS = /\n(?=<\/?(?:ul|ol|li|p|pre|blockquote|h[1-6]|hr|table)\b)/g;

/** Not sanitised: only for the rich-text editor, which takes from it what it knows, and for the round-trip check. */
export function markdownToHtml(markdown: string | null | undefined): string {
  return markdown ? reader.render(markdown, { isTag: isEditorTag, keepLayout: true }).trimEnd() : "";
}

/** Such white space alone between two tags is dropped by the editor, although it keeps all other. */
const LONE_LINE_END = />\n(?=(?:\s\s)?<)/g;

/** The line end before a closing fence, which would be an empty line in the editor. */
const END_OF_CODE = /\n(?=<\/code><\/pre>)/g;

/**
 * For an editor that keeps white space: no line feeds between blocks, and a carriage return saves those between marks.
 */
export function editorHtml(markdown: string | null | undefined): string {
  const html = markdownToHtml(markdown).replace(END_OF_CODE, "").replace(BETWEEN_BLOCKS, "");
  return html.replace(LONE_LINE_END, ">&#13;\n");
}

/** The editor's text as Markdown. What the author left alone comes back as it was written. */
export const htmlToMarkdown = (html: string | null | undefined): string => (html ? settle(convert(html)) : "");

/**
 * The same in two steps, for an editor that converts only the blocks that have changed: `html` holds some, each followed by
 * a paragraph with `BLOCK_END`. `joinBlocks` makes a text of all.
 */
export const convertBlocks = (html: string): string[] =>
  convert(html)
    .split(BLOCK_END)
    .slice(0, -1)
    .map((block) => block.replace(/^\n+|\n+$/g, ""));

export const joinBlocks = (blocks: readonly string[]): string => settle(partLists(blocks.filter(Boolean)).join("\n\n"));

/** What the converter does where it sees all blocks: every other list of a kind has the other sign. */
function partLists(blocks: readonly string[]): string[] {
  let former = "";
  return blocks.map((block) => {
    if (block === EMPTY_PARAGRAPH) return block;
    const follows = (sign: RegExp) => sign.test(former) && sign.test(block);
    if (follows(/^- /)) former = block.replace(/^- /gm, "* ");
    else if (follows(/^\d+\. /)) former = block.replace(/^(\d+)\. /gm, "$1) ");
    else former = block;
    return former;
  });
}

function convert(html: string): string {
  const pieces = html
    .replaceAll("\r", "")
    .replace(BETWEEN_BLOCKS, "")
    .split(/(<pre[\s\S]*?<\/pre>|<[^>]*>)/);
  const held = pieces.map((piece, at) => (at % 2 === 0 ? holdWhiteSpace(piece) : piece)).join("");
  return converter.turndown(held);
}

function settle(converted: string): string {
  const markdown = converted.replaceAll(`\n\n${EMPTY_PARAGRAPH}`, "\n").replaceAll(EMPTY_PARAGRAPH, "");
  return settleMarks(markdown).replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, "");
}
