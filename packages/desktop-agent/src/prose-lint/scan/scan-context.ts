import { buildLayerViews, type LayerViews } from "./layer-views";
import { computeQuotedRanges } from "./quotations";
import { countWhile, mergeRanges, type TextRange } from "./ranges";
import { type ScanLine, splitScanLines } from "./scan-lines";
import { visibleCharsInSpan } from "./visible-characters";

/** A chapter prepared for all rules at once. */
export interface ScanContext {
  content: string;
  layers: LayerViews;
  /** No finding begins here. */
  maskedRanges: readonly TextRange[];
  /** No finding touches these. */
  ignoreRanges: readonly TextRange[];
  quotedRanges: readonly TextRange[];
  lines: readonly ScanLine[];
}

export interface ScanOptions {
  maskedRanges?: readonly TextRange[];
  ignoreTerms?: readonly string[];
}

export function prepareScanContext(text: string, options: ScanOptions = {}): ScanContext {
  const { maskedRanges = [], ignoreTerms = [] } = options;
  const lines = splitScanLines(text);
  const quotedRanges = computeQuotedRanges(lines, maskedRanges);
  return {
    content: text,
    layers: buildLayerViews(text, quotedRanges),
    maskedRanges,
    ignoreRanges: computeIgnoreTermRanges(text, ignoreTerms),
    quotedRanges,
    lines,
  };
}

export function computeIgnoreTermRanges(text: string, terms: readonly string[]): readonly TextRange[] {
  const ranges: TextRange[] = [];
  for (const term of terms) {
    if (term === "") continue;
    for (let start = text.indexOf(term); start !== -1; start = text.indexOf(term, start + term.length)) {
      ranges.push({ start, end: start + term.length });
    }
  }
  return mergeRanges(ranges);
}

/** The line that holds the offset; one behind the text's end belongs to the last. */
export function lineIndexAt(context: ScanContext, offset: number): number {
  return Math.max(0, countWhile(context.lines, ({ start }) => start <= offset) - 1);
}

/** The length of the prose: what counts in headings, lists and masked places is left out. */
export function countableVisibleChars(
  { lines, maskedRanges }: ScanContext,
  view: string,
  range: TextRange = { start: 0, end: view.length },
): number {
  let count = 0;
  for (const line of lines) {
    if (line.structural) continue;
    const start = Math.max(line.start, range.start);
    const end = Math.min(line.end, range.end);
    if (start < end) count += visibleCharsInSpan(view, start, end, maskedRanges);
  }
  return count;
}
