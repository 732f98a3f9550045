/*
 * Adds up the chapter's paragraphs in the rule's layer and judges them as one text, through gates
 * that each can end the search: at least 800 visible characters, a function word rate below 100
 * per thousand, a plain word rate below 65 and a share of long sentences below 8%. A text that
 * passes them all gives a single finding, hung on the start of the first paragraph.
 */
import { visibleLength } from "../scan/visible-characters";
import type { HandlerFinding, HandlerScanContext } from "./handler-context";
import { anchoredFinding, proseParagraphs } from "./prose-paragraphs";
import { oneDecimal, percent, perThousand } from "./rates";
import { splitSentenceSpans } from "./sentence-spans";

const LOW_CONNECTIVE_MIN_CHARS = 800;
const LOW_CONNECTIVE_FUNCTION_PER_KILO = 100;
const LOW_CONNECTIVE_PLAIN_PER_KILO = 65;
const LOW_CONNECTIVE_LONG_SENTENCE_CHARS = 30;
const LOW_CONNECTIVE_LONG_SENTENCE_RATIO = 0.08;

const LOW_CONNECTIVE_FUNCTION_TERMS =
  "的 了 就 在 是 也 都 还 又 把 被 给 这个 那个 里面 以后 时候 现在 因为 所以 但是 不过 然后 已经 还是 起来 出来 下去".split(
    " ",
  );
const LOW_CONNECTIVE_PLAIN_TERMS = "的 了 就 也 还 又 这个 那个 东西 事情 时候 里面 以后 一下 一点 有点 还是".split(
  " ",
);

/** Narration without the small words that people tell stories with, and without a sentence that takes its time. */
export function findLowConnectiveDensity(context: HandlerScanContext): HandlerFinding[] {
  const paragraphs = proseParagraphs(context);
  const [first] = paragraphs;
  if (!first) return [];
  const chars = paragraphs.reduce((sum, { visibleChars }) => sum + visibleChars, 0);
  if (chars < LOW_CONNECTIVE_MIN_CHARS) return [];
  // No term holds a line break.
  const narration = paragraphs.map(({ text }) => text).join("\n");
  // Here 还是 scores three, for 还, 是 and itself; in the plain list it scores two, as 是 is not there.
  const functionRate = perThousand(countTerms(narration, LOW_CONNECTIVE_FUNCTION_TERMS), chars);
  if (functionRate >= LOW_CONNECTIVE_FUNCTION_PER_KILO) return [];
  const plainRate = perThousand(countTerms(narration, LOW_CONNECTIVE_PLAIN_TERMS), chars);
  if (plainRate >= LOW_CONNECTIVE_PLAIN_PER_KILO) return [];
  const sentences = paragraphs
    .flatMap(({ text }) => splitSentenceSpans(text))
    .map(({ text }) => visibleLength(text))
    .filter((length) => length > 0);
  // One long sentence in 40 gives 0.025, below 0.08.
  const longShare =
    sentences.filter((length) => length >= LOW_CONNECTIVE_LONG_SENTENCE_CHARS).length / sentences.length;
  if (longShare >= LOW_CONNECTIVE_LONG_SENTENCE_RATIO) return [];
  const rates = `引号外叙述功能词 ${oneDecimal(functionRate)}/千字、白话连接 ${oneDecimal(plainRate)}/千字`;
  return anchoredFinding(context, first.offsetAt(0), `${rates}，≥30字承接句仅 ${percent(longShare)}`);
}

/** Each term is counted for itself: "还是" counts for "还" as well. */
export function countTerms(text: string, terms: readonly string[]): number {
  let count = 0;
  for (const term of terms) {
    // The search goes on behind each hit, so hits of one term never overlap. An empty term would
    // never move on, so the lists must hold none.
    for (let at = text.indexOf(term); at !== -1; at = text.indexOf(term, at + term.length)) count++;
  }
  return count;
}
