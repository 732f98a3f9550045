import type { TextRange } from "@tessary/shared-contracts";

/** The first place of a quote. Reviewers change punctuation and white space when they copy, but hardly ever a word. */
export function locateQuote(text: string, quote: string): TextRange | undefined {
  const exact = text.indexOf(quote);
  if (exact !== -1) return { from: exact, to: exact + quote.length };

  const wanted = lettersOf(quote);
  const { letters, places } = lettersWithPlaces(text);
  const at = wanted === "" ? -1 : letters.indexOf(wanted);
  const first = places[at];
  const last = places[at + wanted.length - 1];
  return first === undefined || last === undefined ? undefined : { from: first, to: last + 1 };
}

const NO_LETTER = /[\p{P}\p{S}\s]/u;

const lettersOf = (text: string): string => lettersWithPlaces(text).letters;

/** By code unit, so that places are offsets. */
function lettersWithPlaces(text: string): { letters: string; places: number[] } {
  const places: number[] = [];
  let letters = "";
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (NO_LETTER.test(character)) continue;
    letters += character;
    places.push(at);
  }
  return { letters, places };
}
