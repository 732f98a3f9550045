import { type TextRange, textWithout } from "@tessary/shared-contracts";

const NO_LETTER = /[\p{P}\p{S}\s]/u;

/** The first place of a quote. Reviewers change punctuation and white space when they copy, but hardly ever a word. */
export function locateQuote(text: string, quote: string): TextRange | undefined {
  const exact = text.indexOf(quote);
  if (exact !== -1) return { from: exact, to: exact + quote.length };

  const { kept: wanted } = textWithout(quote, NO_LETTER);
  const { kept, places } = textWithout(text, NO_LETTER);
  const at = wanted === "" ? -1 : kept.indexOf(wanted);
  const first = places[at];
  const last = places[at + wanted.length - 1];
  return first === undefined || last === undefined ? undefined : { from: first, to: last + 1 };
}
