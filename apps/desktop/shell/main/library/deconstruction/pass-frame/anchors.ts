import {
  type CharacterRange,
  type DeconSpan,
  isQuoteInSpan,
  type ParagraphBlock,
  type ParagraphRange,
} from "@tessary/shared-contracts";

export { isQuoteInSpan, isQuoteInSpan as isQuoteInText };

/** As models name paragraphs: 12 alone is 12 to 13. */
export interface CitedRange {
  start: number;
  end: number;
}

/** Undefined for a range that leaves the paragraphs that the model was shown. */
export function buildDeconAnchor(
  { start, end }: CitedRange,
  shown: ParagraphRange,
  blocks: readonly ParagraphBlock[],
  chapterIndex: number,
): DeconSpan | undefined {
  const [first, last] = [blocks[start], blocks[end - 1]];
  if (start < shown.paraStart || end > shown.paraEnd || start >= end || !first || !last) return undefined;
  return { chapterIndex, charStart: first.start, charEnd: last.end, paraStart: start, paraEnd: end };
}

export interface Citation {
  paraRange: CitedRange;
  quote: string;
}

/** Where a quote stands. Undefined when the range does not hold it, so that nothing made up is kept. */
export function anchorCitation(
  { paraRange, quote }: Citation,
  shown: ParagraphRange,
  { derived, blocks }: { derived: string; blocks: readonly ParagraphBlock[] },
  chapterIndex: number,
): DeconSpan | undefined {
  const anchor = buildDeconAnchor(paraRange, shown, blocks, chapterIndex);
  return anchor && isQuoteInSpan(quote, derived.slice(anchor.charStart, anchor.charEnd)) ? anchor : undefined;
}

/** Each item with the place of its quote. Those that have none are left out. */
export function anchorItems<Item extends Citation>(
  items: readonly Item[],
  shown: ParagraphRange,
  book: { derived: string; blocks: readonly ParagraphBlock[] },
  chapterIndex: number,
) {
  return items.flatMap(({ paraRange, quote, ...item }) => {
    const span = anchorCitation({ paraRange, quote }, shown, book, chapterIndex);
    return span ? [{ ...item, span }] : [];
  });
}

/** A paragraph on the edge of two chapters belongs to both. */
export function blocksOverlapping(
  blocks: readonly ParagraphBlock[],
  { charStart, charEnd }: CharacterRange,
): ParagraphRange {
  const paraStart = firstWhere(blocks, ({ end }) => end > charStart);
  return {
    paraStart,
    paraEnd: Math.max(
      paraStart,
      firstWhere(blocks, ({ start }) => start >= charEnd),
    ),
  };
}

/** `holds` holds for all blocks behind the first for which it does. */
function firstWhere(blocks: readonly ParagraphBlock[], holds: (block: ParagraphBlock) => boolean): number {
  let [from, to] = [0, blocks.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    const block = blocks[middle];
    if (block && holds(block)) to = middle;
    else from = middle + 1;
  }
  return from;
}
