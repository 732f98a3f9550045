import { isMasked, mergeRanges, type TextRange } from "./ranges";
import type { TextLine } from "./scan-lines";

const QUOTE_PAIRS: ReadonlyMap<string, string> = new Map([
  ["「", "」"],
  ["『", "』"],
  ["【", "】"],
  ["“", "”"],
  ["‘", "’"],
]);
const QUOTE_MARKS = /[「」『』【】“”‘’]/g;

/**
 * Speech and other quotations with their marks. None crosses a line: a mark that was left open would otherwise turn all
 * narration after it into speech.
 */
export function computeQuotedRanges(
  lines: readonly TextLine[],
  maskedRanges: readonly TextRange[],
): readonly TextRange[] {
  const quotations: TextRange[] = [];
  for (const line of lines) {
    const open: { start: number; closer: string }[] = [];
    for (const { 0: mark, index } of line.text.matchAll(QUOTE_MARKS)) {
      const offset = line.start + index;
      if (isMasked(maskedRanges, offset)) continue;
      const closer = QUOTE_PAIRS.get(mark);
      const last = open.at(-1);
      if (closer) {
        open.push({ start: offset, closer });
      } else if (last?.closer === mark) {
        open.pop();
        quotations.push({ start: last.start, end: offset + 1 });
      }
    }
  }
  return mergeRanges(quotations);
}
