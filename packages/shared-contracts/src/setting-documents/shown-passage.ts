import { textWithout } from "../text/text-without";
import { findExactOccurrenceRanges, type TextRange } from "./passage-location";

/** An editor shows Markdown without its marks, and parts paragraphs in its own way. */
const NOT_SHOWN = /[\s\\*_~`#>]/;
const EMPHASIS_MARK = /(?<!\\)(?:\*+|_+|~+|`+)/g;

/**
 * Where a Markdown text holds the passage that was selected in an editor; of several places, the one nearest to `from`.
 * Emphasis that reaches over an end of the passage is taken in whole.
 */
export function findShownPassage(text: string, shown: string, from: number): TextRange | undefined {
  const { kept, places } = textWithout(text, NOT_SHOWN);
  const found = findExactOccurrenceRanges(kept, textWithout(shown, NOT_SHOWN).kept);
  const [nearest] = found
    .map((range) => ({ from: places[range.from] ?? 0, to: (places[range.to - 1] ?? 0) + 1 }))
    .sort((one, other) => Math.abs(one.from - from) - Math.abs(other.from - from));
  return nearest && withWholeEmphasis(text, nearest);
}

function withWholeEmphasis(text: string, { from, to }: TextRange): TextRange {
  const lineStart = text.lastIndexOf("\n", from - 1) + 1;
  const [line = ""] = text.slice(to).split("\n", 1);
  const before = [...text.slice(lineStart, from).matchAll(EMPHASIS_MARK)];
  const behind = [...line.matchAll(EMPHASIS_MARK)];
  const opening = before.length % 2 === 1 ? before.at(-1) : undefined;
  const closing = behind.length % 2 === 1 ? behind[0] : undefined;
  return {
    from: opening ? lineStart + opening.index : from,
    to: closing ? to + closing.index + closing[0].length : to,
  };
}
