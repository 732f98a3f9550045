import { isEditorTag } from "../markdown/html-elements";
import { reader } from "../markdown/markdown-reader";

interface TextBlock {
  /** Of the Markdown, from 0. Missing for a blank line that the editor shows as an empty paragraph. */
  line?: number;
  isHeading: boolean;
}

const TEXT_BLOCKS = new Set(["paragraph_open", "heading_open", "fence", "code_block"]);

/**
 * The paragraphs, headings and pieces of code of a text, in the order in which the rich-text editor shows them. Behind a scene
 * break that ends the text, it shows an empty paragraph to go on in.
 */
export function textBlocks(markdown: string): TextBlock[] {
  const tokens = reader.parse(markdown, { isTag: isEditorTag, keepLayout: true });
  return tokens
    .filter((token, at) => TEXT_BLOCKS.has(token.type) || (token.type === "hr" && at === tokens.length - 1))
    .map(({ type, map }) => ({ line: map?.[0], isHeading: type === "heading_open" }));
}
