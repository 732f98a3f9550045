import { countCodePoints } from "../text/code-points";
import type { TaggedToken } from "./signal-records";

export const SENTENCE_SPLIT_RE = /[。！？!?…\n]+/;
export const EM_DASH_CHAR = "—";
/** Curly quotation marks and book title marks are not among them: they count as prose here. */
export const PUNCTUATION_CHARS_RE = /[。！？!?；;，,、.：:\n…"'「」（）()—]/;

const CHARACTERS_PER_WORD = 1.7;

export function splitSentences(text: string): string[] {
  return text
    .split(SENTENCE_SPLIT_RE)
    .map((sentence) => sentence.trim())
    .filter((sentence) => sentence !== "");
}

/** The characters without white space and punctuation. Style statistics count by another set of marks. */
export function countProseChars(text: string): number {
  return countCodePoints(proseChars(text));
}

export function proseChars(text: string): string {
  return text.split(PUNCTUATION_CHARS_RE).join("").replace(/\s+/g, "");
}

/** The words of the text, trimmed, without punctuation and blanks. */
export function wordsOf(tags: readonly TaggedToken[]): string[] {
  return wordTagsOf(tags)
    .map(({ token }) => token.trim())
    .filter((word) => word !== "");
}

export function wordTagsOf(tags: readonly TaggedToken[]): TaggedToken[] {
  return tags.filter(({ pos }) => pos !== "x");
}

/** The number of words, at least 1; estimated from the characters when no tagger has cut the text. */
export function estimateTokenCount(text: string, tags: readonly TaggedToken[] | undefined): number {
  return wordsOf(tags ?? []).length || Math.max(1, Math.round(countProseChars(text) / CHARACTERS_PER_WORD));
}
