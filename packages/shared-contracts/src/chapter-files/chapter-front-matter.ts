import { withoutByteOrderMark } from "../text/byte-order-mark";

const OPENING_FENCE = /^\uFEFF?---[^\S\n]*\n/;
const CLOSING_FENCE = /\n---(?:\r?\n|$)/;

/** The front matter with both its fences and the line break behind them, exactly as it stands in the file. */
export function leadingFrontmatterBlock(text: string): string | undefined {
  const opening = OPENING_FENCE.exec(text)?.[0];
  if (opening === undefined) return undefined;
  const lastBreak = opening.length - 1;
  const closing = CLOSING_FENCE.exec(text.slice(lastBreak));
  // Two fences in a row are a pair of scene breaks: what follows them is prose.
  if (!closing || closing.index === 0) return undefined;
  return text.slice(0, lastBreak + closing.index + closing[0].length);
}

/**
 * What to write over a chapter file. Writers hand over prose alone; the order and whatever else the author noted above
 * the old prose stays, unless the new text brings its own front matter.
 */
export function preserveChapterFrontmatter(existingContent: string | undefined, newContent: string): string {
  const block = leadingFrontmatterBlock(existingContent ?? "");
  if (block === undefined || leadingFrontmatterBlock(newContent) !== undefined) return newContent;
  const separator = newContent === "" || block.endsWith("\n") ? "" : "\n";
  return block + separator + newContent;
}

export function stripChapterFrontmatter(content: string): string {
  const text = withoutByteOrderMark(content);
  return text.slice(leadingFrontmatterBlock(text)?.length ?? 0);
}
