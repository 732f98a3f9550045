import { countCodePoints } from "@tessary/shared-contracts";
import { countWhile } from "./ranges";

/** What turns an offset into a line and a column without reading the text again. */
export interface LineTable {
  /** Where each line starts; an empty one behind a last line feed counts. */
  starts: readonly number[];
  /** The second halves of characters that take two units. */
  secondHalves: readonly number[];
}

export interface Position {
  line: number;
  /** In code points. */
  column: number;
}

export interface FindingContext {
  before: string;
  current: string;
  after: string;
}

/** The most code points on each side of a finding in a report. */
export const COMPACT_CONTEXT_CHARS = 24;

export function buildLineStarts(text: string): LineTable {
  const starts = [0];
  for (let feed = text.indexOf("\n"); feed !== -1; feed = text.indexOf("\n", feed + 1)) starts.push(feed + 1);
  const secondHalves = Array.from(text.matchAll(/[\uD800-\uDBFF][\uDC00-\uDFFF]/g), ({ index }) => index + 1);
  return { starts, secondHalves };
}

export function locateLineIndex({ starts }: LineTable, offset: number): number {
  return Math.max(0, countWhile(starts, (start) => start <= offset) - 1);
}

export function locatePosition(lines: LineTable, offset: number): Position {
  const index = locateLineIndex(lines, offset);
  return { line: index + 1, column: codePointsBetween(lines, lines.starts[index] ?? 0, offset) + 1 };
}

/** The position of the span's last character, or of its start when it is empty. */
export function locateEndPosition(lines: LineTable, offset: number, length: number): Position {
  if (length === 0) return locatePosition(lines, offset);
  const end = offset + length;
  const index = locateLineIndex(lines, end - 1);
  return { line: index + 1, column: codePointsBetween(lines, lines.starts[index] ?? 0, end) };
}

function codePointsBetween({ secondHalves }: LineTable, from: number, to: number): number {
  const halvesBefore = (offset: number) => countWhile(secondHalves, (half) => half < offset);
  return to - from - (halvesBefore(to) - halvesBefore(from));
}

/** The finding in its line, with what stands beside it cut short. */
export function extractContext(text: string, lines: LineTable, offset: number, length: number): FindingContext {
  const end = offset + length;
  const lineStart = lines.starts[locateLineIndex(lines, offset)] ?? 0;
  const nextLine = lines.starts[locateLineIndex(lines, end) + 1];
  let lineEnd = nextLine === undefined ? text.length : nextLine - 1;
  if (lineEnd > lineStart && text[lineEnd - 1] === "\r") lineEnd--;
  const visibleEnd = Math.min(end, lineEnd);
  // More than can stay: a line may be as long as the chapter, and every finding in it asks again.
  const reach = 2 * (COMPACT_CONTEXT_CHARS + 1);
  return {
    before: trimContextSide(renderInline(text.slice(Math.max(lineStart, offset - reach), offset)), "before"),
    current: renderInline(text.slice(offset, visibleEnd)),
    after: trimContextSide(renderInline(text.slice(visibleEnd, Math.min(lineEnd, visibleEnd + reach))), "after"),
  };
}

export function renderInline(text: string): string {
  return text.replaceAll("\r", "\\r").replaceAll("\n", "\\n");
}

export function trimContextSide(text: string, side: "before" | "after"): string {
  if (countCodePoints(text) <= COMPACT_CONTEXT_CHARS) return text;
  const characters = [...text];
  return side === "before"
    ? `…${characters.slice(-COMPACT_CONTEXT_CHARS).join("")}`
    : `${characters.slice(0, COMPACT_CONTEXT_CHARS).join("")}…`;
}
