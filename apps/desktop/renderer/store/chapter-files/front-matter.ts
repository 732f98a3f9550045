import { leadingFrontmatterBlock } from "@tessary/shared-contracts";

// Editors show a chapter's prose alone: they take the block above it off, and put it back when they save.

/** Both together are the text again. The block ends with its closing line break, and is empty when there is none. */
export function splitFrontmatter(text: string): { block: string; body: string } {
  const block = getFrontmatterBlock(text);
  return { block, body: text.slice(block.length) };
}

export const getFrontmatterBlock = (text: string): string => leadingFrontmatterBlock(text) ?? "";

export const stripFrontmatter = (text: string): string => splitFrontmatter(text).body;

export function restoreFrontmatter(block: string | undefined, body: string): string {
  if (!block) return body;
  return block + (body === "" || block.endsWith("\n") ? "" : "\n") + body;
}
