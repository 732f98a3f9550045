import { mean, median } from "../text/statistics";
import { countNonWhitespace, countProseChars, isProseChar } from "./style-characters";
import type { StyleStats, StyleStatsBigram, StyleStatsBucket } from "./style-records";

/** Characters of pronouns, particles and other small words, which recur in any text and say nothing of its style. */
export const STOP_CHARS: ReadonlySet<string> = new Set(
  "的了是在我你他她它们和与就都而或着之于不没也还又把从对向以为这那很再只等被让给跟比个什么呢吧啊吗呀哦嗯地得要会能来去说做看听想",
);

export const CLAUSE_SPLIT_RE = /[。！？；，…!?,;\n]+/;
export const TERMINAL_SPLIT_RE = /[。！？…!?\n]+/;
export const DIALOGUE_LINE_START_RE = /^[「『“‘"']/;
/** "……" and "..." are one ellipsis each, "——" is one dash. */
export const ELLIPSIS_RUN_RE = /…+|\.{3,}/g;
export const DASH_RUN_RE = /—+/g;

/** A stretch of a scale of lengths: those up to `max` that no earlier bucket took. */
export interface LengthBucket {
  label: string;
  max: number;
}

export const CLAUSE_BUCKETS: readonly LengthBucket[] = [
  { label: "短句（≤10字）", max: 10 },
  { label: "中句（11-20字）", max: 20 },
  { label: "长句（21-35字）", max: 35 },
  { label: "超长句（≥36字）", max: Number.POSITIVE_INFINITY },
];

export const PARAGRAPH_BUCKETS: readonly LengthBucket[] = [
  { label: "短段（≤50字）", max: 50 },
  { label: "中段（51-150字）", max: 150 },
  { label: "长段（151-300字）", max: 300 },
  { label: "超长段（≥301字）", max: Number.POSITIVE_INFINITY },
];

const LISTED_BIGRAMS = 10;
/** No text has more different characters than this. */
const CODE_POINTS = 0x110000;

/** Measures a sample of any size; what is not a text counts as an empty one. */
export function computeStyleStats(sample: unknown): StyleStats {
  const text = typeof sample === "string" ? sample : "";
  const totalChars = countNonWhitespace(text);
  const clauseLengths = splitClauses(text).map(countProseChars);
  const paragraphs = splitParagraphs(text);
  const paragraphLengths = paragraphs.map(countNonWhitespace);

  const shareOfParagraphs = (belongs: (paragraph: string) => boolean) =>
    round4(share(paragraphs.filter(belongs).length, paragraphs.length));
  const perKilo = (pattern: RegExp) => round1(share(countRuns(text, pattern), totalChars) * 1000);

  return {
    totalChars,
    clause: {
      count: clauseLengths.length,
      medianLength: round1(median(clauseLengths)),
      meanLength: round1(mean(clauseLengths)),
      ...lengthRange(clauseLengths),
      histogram: bucketize(clauseLengths, CLAUSE_BUCKETS),
    },
    paragraph: {
      count: paragraphs.length,
      meanLength: round1(mean(paragraphLengths)),
      histogram: bucketize(paragraphLengths, PARAGRAPH_BUCKETS),
      singleSentenceRatio: shareOfParagraphs(isSingleSentenceParagraph),
    },
    dialogueLineRatio: shareOfParagraphs((paragraph) => DIALOGUE_LINE_START_RE.test(paragraph)),
    punctuationPerKilo: {
      exclamation: perKilo(/[！!]/g),
      question: perKilo(/[？?]/g),
      ellipsis: perKilo(ELLIPSIS_RUN_RE),
      dash: perKilo(DASH_RUN_RE),
    },
    topBigrams: topBigrams(paragraphs, LISTED_BIGRAMS),
  };
}

/** Every line that is not blank is a paragraph. */
export function splitParagraphs(text: string): string[] {
  return text
    .split(/\n+/)
    .map((paragraph) => paragraph.trim())
    .filter((paragraph) => paragraph !== "");
}

export function splitClauses(text: string): string[] {
  return splitProse(text, CLAUSE_SPLIT_RE);
}

export function isSingleSentenceParagraph(paragraph: string): boolean {
  return splitProse(paragraph, TERMINAL_SPLIT_RE).length <= 1;
}

export function bucketize(values: readonly number[], buckets: readonly LengthBucket[]): StyleStatsBucket[] {
  const counts = buckets.map(() => 0);
  for (const value of values) {
    const at = buckets.findIndex(({ max }) => value <= max);
    if (at !== -1) counts[at] = (counts[at] ?? 0) + 1;
  }
  return buckets.map(({ label }, at) => {
    const count = counts[at] ?? 0;
    return { label, count, ratio: round4(share(count, values.length)) };
  });
}

/** Characters on both sides of a punctuation mark count as neighbours, those of two paragraphs do not. */
export function topBigrams(paragraphs: readonly string[], limit: number): StyleStatsBigram[] {
  // A novel has millions of pairs. Characters numbered as they come make a pair one small number, which is counted
  // several times faster than a text. Stop characters have the number 0.
  const characters = [""];
  const numbers = new Map([...STOP_CHARS].map((character) => [character, 0]));
  const counts = new Map<number, number>();
  for (const paragraph of paragraphs) {
    let previous = 0;
    for (const character of paragraph) {
      if (!isProseChar(character)) continue;
      let number = numbers.get(character);
      if (number === undefined) {
        number = characters.push(character) - 1;
        numbers.set(character, number);
      }
      const pair = previous * CODE_POINTS + number;
      if (previous && number) counts.set(pair, (counts.get(pair) ?? 0) + 1);
      previous = number;
    }
  }

  const top: StyleStatsBigram[] = [];
  for (const [pair, count] of counts) {
    const place = top.findLastIndex((bigram) => bigram.count >= count) + 1;
    if (place >= limit) continue;
    const text = `${characters[Math.floor(pair / CODE_POINTS)]}${characters[pair % CODE_POINTS]}`;
    top.splice(place, 0, { text, count });
    if (top.length > limit) top.pop();
  }
  return top;
}

/** `pattern` has to be global. */
export function countRuns(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}

export function round1(value: number): number {
  return Math.round(value * 10) / 10;
}

export function round4(value: number): number {
  return Math.round(value * 10_000) / 10_000;
}

function splitProse(text: string, separator: RegExp): string[] {
  return text
    .split(separator)
    .map((piece) => piece.trim())
    .filter(hasProse);
}

function hasProse(text: string): boolean {
  for (const character of text) if (isProseChar(character)) return true;
  return false;
}

/** A loop, because `Math.min(...lengths)` fails on a long sample. */
function lengthRange(lengths: readonly number[]): { minLength: number; maxLength: number } {
  let minLength = lengths[0] ?? 0;
  let maxLength = minLength;
  for (const length of lengths) {
    if (length < minLength) minLength = length;
    if (length > maxLength) maxLength = length;
  }
  return { minLength, maxLength };
}

function share(part: number, whole: number): number {
  return whole === 0 ? 0 : part / whole;
}
