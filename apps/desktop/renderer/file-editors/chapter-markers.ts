import { escapeRegExp } from "@tessary/shared-contracts";

/** A line that the import of materials wrote before a chapter. The author does not see it while writing. */
export interface ChapterMarker {
  /** With its line break, when it had one. */
  markerLine: string;
  /** What followed: blank lines and the first other line, with its line break. Empty at the very end. */
  anchorAfter: string;
  /** That other line alone. */
  anchorLine: string;
  /** Where the marker stood in the text without markers. */
  anchorIndex: number;
}

export interface StrippedText {
  body: string;
  markers: ChapterMarker[];
}

const MARKER_LINE_RE = /(?<![^\n])[ \t\uFEFF]*<!--[ \t]*mat-chapter[ \t]+[^\n]*?-->[ \t]*(?:\r?\n|(?![\s\S]))/g;

export function stripChapterMarkers(content: string): StrippedText {
  if (!content.includes("mat-chapter")) return { body: content, markers: [] };
  let body = "";
  let end = 0;
  const found: { markerLine: string; anchorIndex: number }[] = [];
  for (const { index, 0: markerLine } of content.matchAll(MARKER_LINE_RE)) {
    body += content.slice(end, index);
    end = index + markerLine.length;
    found.push({ markerLine, anchorIndex: body.length });
  }
  body += content.slice(end);
  return { body, markers: found.map((marker) => ({ ...marker, ...captureAnchor(body, marker.anchorIndex) })) };
}

export function captureAnchor(body: string, from: number): Pick<ChapterMarker, "anchorAfter" | "anchorLine"> {
  for (let start = from; start < body.length; ) {
    const lineBreak = body.indexOf("\n", start);
    const end = lineBreak < 0 ? body.length : lineBreak + 1;
    const line = body.slice(start, end).replace(/\r?\n$|\r$/, "");
    if (line.trim() !== "") return { anchorAfter: body.slice(from, end), anchorLine: line };
    start = end;
  }
  return { anchorAfter: body.slice(from), anchorLine: "" };
}

/** Either kind of line break stands for the other. */
export const anchorPattern = (text: string): RegExp =>
  new RegExp(text.split(/\r?\n/).map(escapeRegExp).join("\\r?\\n"), "g");

/** Where the text stands at the start of a line, or -1. */
export function indexOfAnchor(haystack: string, text: string, from: number): number {
  if (text === "") return -1;
  const pattern = anchorPattern(text);
  pattern.lastIndex = Math.max(from, 0);
  for (let match = pattern.exec(haystack); match; match = pattern.exec(haystack)) {
    if (match.index === 0 || haystack[match.index - 1] === "\n") return match.index;
    pattern.lastIndex = match.index + 1;
  }
  return -1;
}

/** Puts each marker back before the line that followed it. One whose line is gone goes too. */
export function spliceChapterMarkers(body: string, markers: readonly ChapterMarker[]): string {
  let output = body;
  let cursor = 0;
  let shift = 0;
  for (const { markerLine, anchorAfter, anchorLine, anchorIndex } of markers) {
    if (anchorAfter === "") {
      output += markerLine;
      continue;
    }
    let at = indexOfAnchor(output, anchorAfter, Math.max(cursor, anchorIndex + shift));
    if (at < 0) at = indexOfAnchor(output, anchorAfter, cursor);
    if (at < 0) at = indexOfAnchor(output, anchorLine, cursor);
    if (at < 0) continue;
    output = output.slice(0, at) + markerLine + output.slice(at);
    cursor = at + markerLine.length;
    shift += markerLine.length;
  }
  return output;
}
