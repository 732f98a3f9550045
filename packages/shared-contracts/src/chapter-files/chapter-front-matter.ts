import { withoutByteOrderMark } from "../text/byte-order-mark";

const OPENING_FENCE = /^\uFEFF?---[^\S\n]*\n/;
const CLOSING_FENCE = /\n---(?:\r?\n|$)/;
const KEY = /^[^\s:#'"-][^\s:]*[ \t]*:(?:\s|$)/;
/** An indented line or an item of a list. Chinese paragraphs are indented too, but with wide blanks. */
const CONTINUATION = /^(?:[ \t]|- )/;

/** The front matter with both its fences and the line break behind them, exactly as it stands in the file. */
export function leadingFrontmatterBlock(text: string): string | undefined {
  const opening = OPENING_FENCE.exec(text)?.[0];
  if (opening === undefined) return undefined;
  const lastBreak = opening.length - 1;
  const closing = CLOSING_FENCE.exec(text.slice(lastBreak));
  if (!closing) return undefined;
  const closingStart = lastBreak + closing.index;
  // A text may open with a scene break and have another one further down: between them lies a scene.
  if (!holdsOnlyNotes(text.slice(opening.length, closingStart))) return undefined;
  return text.slice(0, closingStart + closing[0].length);
}

function holdsOnlyNotes(inner: string): boolean {
  const isComment = (line: string) => line.startsWith("#");
  const lines = inner.split("\n").filter((line) => line.trim() !== "" && !isComment(line));
  return KEY.test(lines[0] ?? "") && lines.every((line) => KEY.test(line) || CONTINUATION.test(line));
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

/** The place that the author gave the chapter among the files of the folder; null without one. */
export function frontmatterOrder(text: string): number | null {
  const digits = /^order:[^\S\n]*(\d+)[^\S\n]*$/m.exec(leadingFrontmatterBlock(text) ?? "")?.[1];
  return digits === undefined ? null : Number(digits);
}

/** Whether a chapter file holds more than notes and headings. */
export function hasProse(text: string): boolean {
  return stripChapterFrontmatter(text)
    .split("\n")
    .some((line) => line.trim() !== "" && !/^\s{0,3}#{1,6}(\s|$)/.test(line));
}
