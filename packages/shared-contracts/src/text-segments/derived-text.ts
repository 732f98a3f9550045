import { withoutByteOrderMark } from "../text/byte-order-mark";
import {
  isChapterMarker,
  type ParsedChapterMarker,
  parseChapterMarkers,
  serializeChapterMarkers,
} from "./chapter-markers";
import type { ChapterSpan, MaterialChapterConfidence, MaterialChapterMethod } from "./chapter-split";
import { type ParagraphBlock, scanParagraphBlocks } from "./paragraph-blocks";
import { isThematicBreak, scanLines, type TextLine } from "./text-lines";

// A material's Markdown copy: its text with a marker line and an empty line before each chapter.

export interface CharacterRange {
  charStart: number;
  charEnd: number;
}

/** Paragraphs are numbered through the whole text, and the end is exclusive. */
export interface ParagraphRange {
  paraStart: number;
  paraEnd: number;
}

export interface DerivedChapter extends ChapterSpan, ParagraphRange {
  method: MaterialChapterMethod;
  confidence: MaterialChapterConfidence;
}

/** How a text was divided as a whole. */
export interface ChapterDivision {
  method: MaterialChapterMethod;
  confidence: MaterialChapterConfidence;
}

/** As every reader of a material's text wants it: without the mark at its start, each line ended by a line feed. */
export const normalizeMaterialText = (text: string): string => withoutByteOrderMark(text).replace(/\r\n?/g, "\n");

/** For comparisons that overlook how many empty lines there are. */
export const canonicalBlank = (text: string): string => text.replace(/\n{2,}/g, "\n\n").trim();

/** `bounds` must tile the text, each from the start of a line. The spans are those of the answered text. */
export function composeDerivedText(
  text: string,
  bounds: readonly Omit<ChapterSpan, "index">[],
  { method, confidence }: ChapterDivision,
): { derived: string; chapters: DerivedChapter[] } {
  const pieces: string[] = [];
  let length = 0;
  const spans = bounds.map(({ title, charStart, charEnd }, index) => {
    const marker = `${serializeChapterMarkers([{ index, title, method, confidence }])}\n\n`;
    pieces.push(marker, text.slice(charStart, charEnd));
    const start = length + marker.length;
    length = start + charEnd - charStart;
    return { index, title, charStart: start, charEnd: length, method, confidence };
  });
  const derived = pieces.join("");
  return { derived, chapters: mapParagraphRanges(derived, spans) };
}

/** Of a copy that nobody edited, exactly the text that it was made from. */
export function stripChapterMarkerLines(derived: string): string {
  const kept: string[] = [];
  let isBehindMarker = false;
  for (const line of derived.split("\n")) {
    const isMarker = isChapterMarker(line);
    if (!isMarker && !(isBehindMarker && line.trim() === "")) kept.push(line);
    isBehindMarker = isMarker;
  }
  return kept.join("\n");
}

/** The paragraphs by whose numbers passages of a material are cited. Marker lines and scene breaks are none. */
export function splitParagraphBlocks(text: string): ParagraphBlock[] {
  return scanParagraphBlocks(text).filter(({ start, end, lineCount }) => {
    if (lineCount > 1) return true;
    const line = text.slice(start, end);
    return !isThematicBreak(line) && !isChapterMarker(line);
  });
}

/** The blocks that each range touches. One walk for all: neither starts nor ends of the ranges may go back. */
export function blocksOfRanges(blocks: readonly ParagraphBlock[], ranges: readonly CharacterRange[]): ParagraphRange[] {
  let first = 0;
  let behind = 0;
  return ranges.map(({ charStart, charEnd }) => {
    while (first < blocks.length && (blocks[first]?.end ?? 0) <= charStart) first++;
    behind = Math.max(behind, first);
    while (behind < blocks.length && (blocks[behind]?.start ?? 0) < charEnd) behind++;
    return { paraStart: first, paraEnd: behind };
  });
}

export function mapParagraphRanges<Span extends CharacterRange>(
  derived: string,
  spans: readonly Span[],
): (Span & ParagraphRange)[] {
  const ranges = blocksOfRanges(splitParagraphBlocks(derived), spans);
  return spans.map((span, index) => ({ ...span, ...(ranges[index] ?? { paraStart: 0, paraEnd: 0 }) }));
}

/** The chapters as the marker lines stand now, whoever set them. */
export function rebuildChaptersFromMarkers(derived: string): { chapters: DerivedChapter[]; division: ChapterDivision } {
  const markers = parseChapterMarkers(derived);
  const [firstMarker] = markers;
  if (!firstMarker) return { chapters: [], division: { method: "manual", confidence: "low" } };

  const lines = scanLines(derived);
  // What the author wrote before the first marker is a chapter too.
  const openings: ParsedChapterMarker[] = [{ index: 0, title: null, method: "manual", lineIndex: -1 }, ...markers];
  const spans = openings.flatMap((marker, at) => {
    const nextMarker = openings[at + 1]?.lineIndex ?? lines.length;
    const firstLine = firstTextLine(lines, marker.lineIndex + 1, nextMarker);
    if (!firstLine) return [];
    const charEnd = lines[nextMarker]?.start ?? derived.length;
    return [{ title: marker.title, charStart: firstLine.start, charEnd, ...divisionOf(marker) }];
  });
  const chapters = mapParagraphRanges(derived, spans).map((span, index) => ({ index, ...span }));
  const isManual = chapters.some(({ method }) => method === "manual");
  return { chapters, division: isManual ? { method: "manual", confidence: "manual" } : divisionOf(firstMarker) };
}

/** `end` is the line of the next marker, so no line is looked at twice. */
function firstTextLine(lines: readonly TextLine[], from: number, end: number): TextLine | undefined {
  for (let index = from; index < end; index++) if (lines[index]?.trimmed) return lines[index];
  return undefined;
}

function divisionOf({ method, confidence }: ParsedChapterMarker): ChapterDivision {
  return { method, confidence: confidence ?? (method === "manual" ? "manual" : "low") };
}
