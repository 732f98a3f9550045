import { findExactOccurrenceRanges, type TextRange } from "@tessary/shared-contracts";

// A passage that stands several times in a text is known by its number, which is the same in the file and in the editor
// although the offsets differ: the file also holds marks, front matter and blank lines.

/** Which of the equal passages begins at `offset` or is the next behind it, from 1. Behind the last one, the last. */
export function occurrenceAt(text: string, passage: string, offset: number): number {
  const ranges = findExactOccurrenceRanges(text, passage);
  const at = ranges.findIndex(({ from }) => from >= offset);
  return at < 0 ? ranges.length : at + 1;
}

/** The passage with this number, or the last one where there are fewer. */
export function findOccurrence(text: string, passage: string, occurrence = 1): TextRange | undefined {
  const ranges = findExactOccurrenceRanges(text, passage);
  return ranges[Math.max(1, occurrence) - 1] ?? ranges.at(-1);
}

/**
 * The passage that stands at `offset` of one text, in another writing of the same text. Undefined where the two do not hold
 * it equally often, since marks inside it hide it from one of them: then the number says nothing.
 */
export function samePassage(text: string, passage: string, offset: number, other: string): TextRange | undefined {
  const ranges = findExactOccurrenceRanges(other, passage);
  const isCounted = findExactOccurrenceRanges(text, passage).length === ranges.length;
  return isCounted ? ranges[occurrenceAt(text, passage, offset) - 1] : undefined;
}
