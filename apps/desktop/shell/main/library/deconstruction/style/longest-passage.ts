import {
  type CharacterRange,
  cutText,
  type DeconSpan,
  type ParagraphBlock,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { blocksOverlapping } from "../pass-frame/anchors";

export const lengthOf = ({ charStart, charEnd }: Pick<DeconSpan, "charStart" | "charEnd">): number =>
  charEnd - charStart;

/** Of equals the first one. */
export function largestOf<Item>(items: readonly Item[], sizeOf: (item: Item) => number): Item | undefined {
  return items.reduce<Item | undefined>(
    (largest, item) => (largest !== undefined && sizeOf(largest) >= sizeOf(item) ? largest : item),
    undefined,
  );
}

/** The first characters of a passage as its author wrote it: without blank lines a paragraph takes in chapter markers. */
export const quotePassage = (derived: string, from: number, to: number, maxChars: number): string =>
  cutText(stripChapterMarkerLines(derived.slice(from, to)), maxChars, "");

/** The number of the longest paragraph that the chapter touches, or -1. */
export function longestBlockInChapter(chapter: CharacterRange, blocks: readonly ParagraphBlock[]): number {
  const { paraStart, paraEnd } = blocksOverlapping(blocks, chapter);
  const longest = largestOf(blocks.slice(paraStart, paraEnd), ({ start, end }) => end - start);
  return longest ? blocks.indexOf(longest, paraStart) : -1;
}
