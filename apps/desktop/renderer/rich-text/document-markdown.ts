import { getHTMLFromFragment } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import { convertBlocks, htmlToMarkdown, joinBlocks } from "../markdown/editor-markdown";
import { BLOCK_END, EMPTY_PARAGRAPH } from "../markdown/held-characters";
import { isPlainParagraph } from "./plain-paragraph";

/** Of each block that was converted. The editor keeps the node of a block for as long as nobody changes it. */
const known = new WeakMap<Node, string>();

/** An editor's document as Markdown. Of a long chapter, only what was typed since the last time is converted. */
export function documentToMarkdown({ content, children, type }: Node): string {
  // Otherwise the author's text holds the very character that no text should.
  const isConverted = convertNew(children);
  return isConverted
    ? joinBlocks(children.map((block) => known.get(block) ?? ""))
    : htmlToMarkdown(getHTMLFromFragment(content, type.schema));
}

/** A few milliseconds' worth. */
const BLOCKS_AT_ONCE = 100;

/** Converts a text that was just opened bit by bit, so that the author's first pause is no longer than the others. */
export function convertAhead({ children }: Node): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const convertFrom = (start: number) => {
    if (start >= children.length) return;
    timer = setTimeout(() => {
      convertNew(children.slice(start, start + BLOCKS_AT_ONCE));
      convertFrom(start + BLOCKS_AT_ONCE);
    });
  };
  convertFrom(0);
  return () => clearTimeout(timer);
}

function convertNew(blocks: readonly Node[]): boolean {
  for (const block of blocks) {
    if (!known.has(block) && isPlain(block)) known.set(block, block.textContent || EMPTY_PARAGRAPH);
  }
  const unknown = blocks.filter((block) => !known.has(block));
  const schema = unknown[0]?.type.schema;
  if (!schema) return true;
  const end = schema.node("paragraph", null, schema.text(BLOCK_END));
  const converted = convertBlocks(getHTMLFromFragment(Fragment.from(unknown.flatMap((block) => [block, end])), schema));
  if (converted.length !== unknown.length) return false;
  for (const [at, block] of unknown.entries()) known.set(block, converted[at] ?? "");
  return true;
}

function isPlain({ type, children }: Node): boolean {
  const [text, ...others] = children;
  if (type.name !== "paragraph" || others.length > 0) return false;
  return !text || (text.marks.length === 0 && isPlainParagraph(text.text ?? ""));
}
