import { createDocument } from "@tiptap/core";
import type { Node, Schema } from "@tiptap/pm/model";
import { editorHtml } from "../markdown/editor-markdown";
import { PLAIN_PARAGRAPHS } from "../markdown/held-characters";
import { isPlainParagraph } from "./plain-paragraph";

/** With it, blanks and line ends of the text stay as they are. */
export const KEEP_WHITE_SPACE = { preserveWhitespace: "full" } as const;

/**
 * A text as the editor's document. Most of a novel are paragraphs without any mark: a run of them needs no reader, which gets
 * one sign in its place and so tells whether they stand in the open or in something that another line has begun.
 */
export function readMarkdown(markdown: string, schema: Schema): Node {
  const read = (text: string) => createDocument(editorHtml(text), schema, KEEP_WHITE_SPACE);
  // An element that is not closed goes on in what follows.
  if (markdown.includes("<") || markdown.includes(PLAIN_PARAGRAPHS)) return read(markdown);
  const runs: string[][] = [];
  const pieces: string[] = [];
  let run: string[] | undefined;
  for (const piece of markdown.split("\n\n")) {
    if (!isPlainParagraph(piece)) {
      pieces.push(piece);
      run = undefined;
    } else if (run) run.push(piece);
    else {
      run = [piece];
      runs.push(run);
      pieces.push(PLAIN_PARAGRAPHS);
    }
  }
  const blocks = read(pieces.join("\n\n")).children;
  if (blocks.filter(isSign).length !== runs.length) return read(markdown);
  const open = runs.values();
  const paragraphs = () => (open.next().value ?? []).map((text) => schema.node("paragraph", null, schema.text(text)));
  return schema.node(
    "doc",
    null,
    blocks.flatMap((block) => (isSign(block) ? paragraphs() : block)),
  );
}

const isSign = ({ type, textContent }: Node) => type.name === "paragraph" && textContent === PLAIN_PARAGRAPHS;
