import { findExactOccurrenceRanges, type TextRange } from "@tessary/shared-contracts";

/** A normalised text that knows which units of the original each of its own units stands for. */
export interface PositionMap {
  text: string;
  starts: Uint32Array;
  ends: Uint32Array;
}

type Normalisation = (text: string) => PositionMap;

const LINE_ENDING = /\r\n?/g;
/** A line break with nothing but blank lines behind it. A single break and the indentation after it stay. */
const PARAGRAPH_BREAK = /\n(?:[ \t]*\n)+/g;

export const normalizeLineEndings = (text: string): string => text.replace(LINE_ENDING, "\n");

/** Without any white space, line breaks and ideographic spaces included. */
export const comparableText = (text: string): string => text.replace(/\s+/g, "");

export const normalizeLineEndingsWithMap: Normalisation = (text) => joinBreaks(text, LINE_ENDING);
export const normalizeParagraphBreaksWithMap: Normalisation = (text) => joinBreaks(text, PARAGRAPH_BREAK);

/** Turns each match into one line feed. */
function joinBreaks(text: string, breaks: RegExp): PositionMap {
  const joined = text.replace(breaks, "\n");
  // Each unit ends where the next one starts.
  const bounds = new Uint32Array(joined.length + 1);
  let unit = 0;
  let at = 0;
  for (const { index, 0: found } of text.matchAll(breaks)) {
    while (at <= index) bounds[unit++] = at++;
    at = index + found.length;
  }
  while (unit <= joined.length) bounds[unit++] = at++;
  return { text: joined, starts: bounds.subarray(0, joined.length), ends: bounds.subarray(1) };
}

/** Places as they stand; failing that, those that differ in line endings; failing that, in blank lines. */
export function findAllOccurrenceRanges(haystack: string, needle: string): TextRange[] {
  for (const find of [findExactOccurrenceRanges, findLineEndingNormalizedRanges, findParagraphBreakNormalizedRanges]) {
    const ranges = find(haystack, needle);
    if (ranges.length > 0) return ranges;
  }
  return [];
}

export function findLineEndingNormalizedRanges(haystack: string, needle: string): TextRange[] {
  return findMappedRanges(haystack, needle, normalizeLineEndingsWithMap);
}

export function findParagraphBreakNormalizedRanges(haystack: string, needle: string): TextRange[] {
  const ranges = findMappedRanges(
    normalizeLineEndings(haystack),
    normalizeLineEndings(needle),
    normalizeParagraphBreaksWithMap,
  );
  if (ranges.length === 0 || !haystack.includes("\r")) return ranges;
  return mapBack(ranges, normalizeLineEndingsWithMap(haystack));
}

/** The places that only the normalisation reveals, as ranges of the haystack itself. */
export function findMappedRanges(haystack: string, needle: string, normalise: Normalisation): TextRange[] {
  const wanted = normalise(needle).text;
  if (wanted === "" || (wanted === needle && haystack.includes(needle))) return [];
  const normalised = normalise(haystack);
  if (wanted === needle && normalised.text === haystack) return [];
  return mapBack(findExactOccurrenceRanges(normalised.text, wanted), normalised);
}

function mapBack(ranges: TextRange[], { starts, ends }: PositionMap): TextRange[] {
  return ranges.map(({ from, to }) => ({ from: starts[from] ?? from, to: ends[to - 1] ?? to }));
}
