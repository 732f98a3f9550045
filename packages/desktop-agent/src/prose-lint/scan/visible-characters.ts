import { complementRanges, type TextRange } from "./ranges";

/** What a reader counts as characters: letters and digits of any script, no punctuation. */
const VISIBLE_CHAR_PATTERN = /[\p{L}\p{N}]/u;

export function visibleLength(text: string): number {
  let count = 0;
  for (let offset = 0; offset < text.length; ) {
    const codePoint = text.codePointAt(offset) ?? 0;
    if (isVisible(codePoint)) count++;
    offset += codePoint > 0xffff ? 2 : 1;
  }
  return count;
}

export function visibleCharsInSpan(
  view: string,
  start: number,
  end: number,
  maskedRanges: readonly TextRange[],
): number {
  let count = 0;
  for (const piece of complementRanges(maskedRanges, start, end))
    count += visibleLength(view.slice(piece.start, piece.end));
  return count;
}

/** 1 for visible, 2 for not, by code point. A novel uses few different characters, and the pattern is slow. */
const known = new Uint8Array(0x110000);

function isVisible(codePoint: number): boolean {
  const answer = known[codePoint] || (VISIBLE_CHAR_PATTERN.test(String.fromCodePoint(codePoint)) ? 1 : 2);
  known[codePoint] = answer;
  return answer === 1;
}
