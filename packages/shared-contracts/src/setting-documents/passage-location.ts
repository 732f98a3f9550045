import type { SelectionAnchor } from "./selection-anchor";

/** A stretch of a text in UTF-16 code units; `to` is the first unit after it. */
export interface TextRange {
  from: number;
  to: number;
}

export type SelectionLocation =
  | ({ status: "unique" } & TextRange)
  | { status: "ambiguous"; candidates: TextRange[] }
  | { status: "not-found" };

export type SpliceResult =
  | { status: "spliced"; text: string }
  | { status: "locate-failed"; reason: "ambiguous" | "not-found" };

/** How far the best of several places must lead the second before it is taken without asking. */
const CLEAR_LEAD = 0.5;

/** Puts a rewritten passage where the anchored one stands now. Nothing is replaced when that place is in doubt. */
export function splicePassage(fullText: string, anchor: SelectionAnchor, passageText: string): SpliceResult {
  const location = locateSelection(fullText, anchor);
  if (location.status !== "unique") return { status: "locate-failed", reason: location.status };
  return { status: "spliced", text: replaceRange(fullText, location, passageText) };
}

/** Finds the quote as it stands, never something merely similar. The context only tells several places apart. */
export function locateSelection(content: string, anchor: SelectionAnchor): SelectionLocation {
  const candidates = findExactOccurrenceRanges(content, anchor.quote);
  const [only] = candidates;
  if (!only) return { status: "not-found" };
  if (candidates.length === 1) return { status: "unique", ...only };

  const ranked = candidates
    .map((range) => ({ range, score: scoreOccurrence(content, range.from, anchor.quote.length, anchor) }))
    .sort((a, b) => b.score - a.score);
  const [best, second] = ranked;
  if (best && second && best.score - second.score > CLEAR_LEAD) return { status: "unique", ...best.range };
  return { status: "ambiguous", candidates };
}

/** Every place where the needle stands, overlapping ones included. */
export function findExactOccurrenceRanges(haystack: string, needle: string): TextRange[] {
  const ranges: TextRange[] = [];
  if (needle === "") return ranges;
  for (let from = haystack.indexOf(needle); from !== -1; from = haystack.indexOf(needle, from + 1)) {
    ranges.push({ from, to: from + needle.length });
  }
  return ranges;
}

/** From 0 to 5: up to 2 for the text on either side, up to 1 for standing near where the passage once was. */
export function scoreOccurrence(
  content: string,
  index: number,
  length: number,
  anchor: SelectionAnchor | undefined,
): number {
  if (!anchor) return 0;
  const { prefix, suffix, rangeHint } = anchor;
  const end = index + length;
  const before = content.slice(Math.max(0, index - prefix.length), index);
  const after = content.slice(end, end + suffix.length);
  const drift = Math.abs(index - rangeHint.from);
  return contextScore(before, prefix) + contextScore(after, suffix) + 1 / (1 + drift / 100);
}

function contextScore(found: string, expected: string): number {
  if (expected === "") return 0;
  return found === expected ? 2 : diceSimilarity(found, expected);
}

/** How much two texts share, from 0 to 1, measured by their pairs of adjacent characters. */
export function diceSimilarity(a: string, b: string): number {
  const pairs = a.length - 1 + (b.length - 1);
  if (a === "" || b === "" || pairs === 0) return 0;
  const inB = bigrams(b);
  let shared = 0;
  for (const [pair, count] of bigrams(a)) shared += Math.min(count, inB.get(pair) ?? 0);
  return (2 * shared) / pairs;
}

/** How often each pair of adjacent characters occurs. */
export function bigrams(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  for (let at = 0; at < text.length - 1; at++) {
    const pair = text.slice(at, at + 2);
    counts.set(pair, (counts.get(pair) ?? 0) + 1);
  }
  return counts;
}

export function replaceRange(text: string, { from, to }: TextRange, replacement: string): string {
  return text.slice(0, from) + replacement + text.slice(to);
}
