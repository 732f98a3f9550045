import {
  bigrams,
  diceSimilarity,
  type SelectionAnchor,
  scoreOccurrence,
  type TextRange,
} from "@tessary/shared-contracts";
import type { PassageCandidate } from "../records";
import { comparableText, findAllOccurrenceRanges } from "./text-normalisation";

/** Where a passage stands now. Similar lines are only proposed, never taken without asking. */
export type PassageLocation =
  | ({ status: "unique" } & TextRange)
  | { status: "ambiguous"; candidates: PassageCandidate[] }
  | { status: "not-found"; candidates: PassageCandidate[] };

/** How far the best of several places must lead the second before it is taken without asking. */
const CLEAR_LEAD = 1;

const WHOLE_DOCUMENT = { minUnits: 120, minLengthRatio: 0.85, minSimilarity: 0.72 };

const SIMILAR_LINES = 3;
const MIN_LINE_SIMILARITY = 0.2;

/**
 * Finds the text that an agent wants replaced: as it reads, else where the author had selected it, else as a rewrite of
 * the whole text.
 */
export function locatePassage(content: string, originalText: string, anchor?: SelectionAnchor): PassageLocation {
  const byQuote = anchor && anchor.quote !== originalText && anchor.quote;
  return (
    locateExactText(content, originalText, anchor) ??
    (byQuote ? locateExactText(content, byQuote, anchor) : undefined) ??
    locateWholeDocumentRewrite(content, originalText) ?? {
      status: "not-found",
      candidates: similarLines(content, originalText),
    }
  );
}

export function locateExactText(content: string, text: string, anchor?: SelectionAnchor): PassageLocation | undefined {
  const ranges = findAllOccurrenceRanges(content, text);
  const [only] = ranges;
  if (!only) return undefined;
  if (ranges.length === 1) return { status: "unique", ...only };
  const best = anchor && clearlyBest(content, ranges, anchor);
  if (best) return { status: "unique", ...best };
  return { status: "ambiguous", candidates: ranges.map((range) => candidate(content, range)) };
}

function clearlyBest(content: string, ranges: TextRange[], anchor: SelectionAnchor): TextRange | undefined {
  const [best, second] = ranges
    .map((range) => ({ range, score: scoreOccurrence(content, range.from, range.to - range.from, anchor) }))
    .sort((a, b) => b.score - a.score);
  return best && second && best.score - second.score >= CLEAR_LEAD ? best.range : undefined;
}

/** Two long texts that share most of what they say are the same document, so the new one takes its whole place. */
export function locateWholeDocumentRewrite(content: string, originalText: string): PassageLocation | undefined {
  const { minUnits, minLengthRatio, minSimilarity } = WHOLE_DOCUMENT;
  const original = comparableText(originalText);
  if (original.length < minUnits) return undefined;
  const current = comparableText(content);
  if (current.length < minUnits || lengthRatio(current, original) < minLengthRatio) return undefined;
  if (diceSimilarity(current, original) < minSimilarity) return undefined;
  return { status: "unique", from: 0, to: content.length };
}

export function lengthRatio(a: string, b: string): number {
  return Math.min(a.length, b.length) / Math.max(a.length, b.length);
}

function similarLines(content: string, originalText: string): PassageCandidate[] {
  const similarity = similarityTo(originalText);
  const similar: { range: TextRange; score: number }[] = [];
  for (const { index, 0: line } of content.matchAll(/[^\n]+/g)) {
    if (line.trim() === "") continue;
    const score = similarity(line);
    if (score > MIN_LINE_SIMILARITY) similar.push({ range: { from: index, to: index + line.length }, score });
  }
  return similar
    .sort((a, b) => b.score - a.score)
    .slice(0, SIMILAR_LINES)
    .map(({ range }) => candidate(content, range, 0));
}

/** `diceSimilarity` with one text for many others: its pairs are counted once. */
function similarityTo(text: string): (other: string) => number {
  const pairs = new Map<number, number>();
  for (const [pair, count] of bigrams(text)) pairs.set(pairCode(pair, 0), count);
  return (other) => {
    const total = text.length - 1 + (other.length - 1);
    if (text === "" || other === "" || total === 0) return 0;
    const taken = new Map<number, number>();
    let shared = 0;
    for (let at = 0; at < other.length - 1; at++) {
      const code = pairCode(other, at);
      const available = pairs.get(code);
      if (available === undefined) continue;
      const used = taken.get(code) ?? 0;
      if (used === available) continue;
      taken.set(code, used + 1);
      shared++;
    }
    return (2 * shared) / total;
  };
}

/** Two adjacent units as one number, which spares a new text for each pair of a long file. */
function pairCode(text: string, at: number): number {
  return text.charCodeAt(at) * 0x10000 + text.charCodeAt(at + 1);
}

function candidate(content: string, range: TextRange, pad?: number): PassageCandidate {
  return { ...range, excerpt: makeExcerpt(content, range.from, range.to, pad) };
}

/** A place with some text around it; "…" where the content goes on. */
export function makeExcerpt(content: string, from: number, to: number, pad = 24): string {
  const start = Math.max(0, from - pad);
  const end = Math.min(content.length, to + pad);
  return `${start > 0 ? "…" : ""}${content.slice(start, end)}${end < content.length ? "…" : ""}`;
}
