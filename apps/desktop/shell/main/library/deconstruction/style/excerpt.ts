/*
 * Picks a passage of the novel to quote and says exactly where it stands. A seed comes from the
 * labelled highlights or, without them, from the middle of the book. It is widened to whole
 * paragraphs, which are added on either side until the passage is long enough or the chapter ends.
 * The text is cut last, and the anchor is taken from the cut text.
 */
import type { ChapterSpan, DeconSpan, ParagraphBlock } from "@tessary/shared-contracts";
import type { LabelsByChapter } from "../chapter-labels/read-labels";
import { blocksOverlapping } from "../pass-frame/anchors";
import { largestOf, lengthOf, longestBlockInChapter, quotePassage } from "./longest-passage";

/**
 * A passage shorter than the minimum grows paragraph by paragraph. The maximum comes into play
 * only after that and may cut a paragraph in the middle.
 */
const DECON_P4_STYLE_EXCERPT_MIN_CHARS = 800;
const DECON_P4_STYLE_EXCERPT_MAX_CHARS = 2000;

export interface StyleExcerpt {
  text: string;
  anchor: DeconSpan;
}

type Seed = Pick<DeconSpan, "chapterIndex" | "charStart" | "charEnd">;

/**
 * The book's own voice in whole paragraphs around its strongest moment. It never leaves its chapter, so that it may be
 * short. Undefined when there is nothing to quote.
 */
export function selectDeconStyleExcerpt(
  derived: string,
  blocks: readonly ParagraphBlock[],
  chapters: readonly ChapterSpan[],
  labelsByChapter: LabelsByChapter,
): StyleExcerpt | undefined {
  const seed = highlightSeed(chapters, labelsByChapter) ?? middleSeed(chapters, blocks);
  if (!seed) return undefined;
  const { paraStart, paraEnd } = blocksOverlapping(blocks, seed);
  let [first, last] = [blocks[paraStart], blocks[paraEnd - 1]];
  if (paraStart === paraEnd || !first || !last) return undefined;

  // The first chapter that the paragraph overlaps counts as its own, so a paragraph across a
  // border belongs to the earlier one. One that touches no chapter is put in the seed's.
  const chapterOf = ({ start, end }: ParagraphBlock): number =>
    chapters.find(({ charStart, charEnd }) => end > charStart && start < charEnd)?.index ?? seed.chapterIndex;
  const chapterIndex = chapterOf(first);
  const inChapter = (block: ParagraphBlock | undefined) =>
    block && chapterOf(block) === chapterIndex ? block : undefined;

  // A half-open range of paragraph numbers, moved together with first and last: to is the next
  // paragraph on the right, from - 1 the next on the left.
  let [from, to] = [paraStart, paraEnd];
  // The length runs from start to end and so includes the blank lines between the paragraphs.
  while (last.end - first.start < DECON_P4_STYLE_EXCERPT_MIN_CHARS) {
    const [left, right] = [inChapter(blocks[from - 1]), inChapter(blocks[to])];
    // Takes the side that adds fewer characters, gaps included, and the right one of two equals.
    // From 300 with 100 on both sides it goes right first, to 402 with a gap of 2.
    if (right && (!left || right.end - last.end <= first.start - left.start)) {
      last = right;
      to += 1;
    } else if (left) {
      first = left;
      from -= 1;
    } else break;
  }

  const text = quotePassage(derived, first.start, last.end, DECON_P4_STYLE_EXCERPT_MAX_CHARS);
  if (text.trim() === "") return undefined;
  const charStart = first.start;
  // charEnd follows from the text after the cut, while paraEnd still counts the whole paragraphs.
  return { text, anchor: { chapterIndex, charStart, charEnd: charStart + text.length, paraStart: from, paraEnd: to } };
}

/** The longest highlight of the chapter that has most of them. */
function highlightSeed(chapters: readonly ChapterSpan[], labelsByChapter: LabelsByChapter): Seed | undefined {
  // Chapters are compared by the characters their highlights cover, not by the number of
  // highlights. Of equals the first in the order of the map wins.
  const strongest = largestOf([...labelsByChapter], ([, { highlightSpans }]) =>
    highlightSpans.reduce((covered, span) => covered + lengthOf(span), 0),
  );
  if (!strongest) return undefined;
  const [chapterIndex, { highlightSpans }] = strongest;
  const highlight = largestOf(highlightSpans, lengthOf);
  // Without highlights, or when the labelled chapter is not among the given ones, the caller falls
  // back on the middle of the book.
  return highlight && chapters.some(({ index }) => index === chapterIndex) ? { ...highlight, chapterIndex } : undefined;
}

function middleSeed(chapters: readonly ChapterSpan[], blocks: readonly ParagraphBlock[]): Seed | undefined {
  // Of an even number the earlier middle: 3 chapters and 4 both give index 1. With no chapters the
  // index is -1 and the result undefined.
  const middle = chapters[Math.floor((chapters.length - 1) / 2)];
  const block = middle && blocks[longestBlockInChapter(middle, blocks)];
  return block && { chapterIndex: middle.index, charStart: block.start, charEnd: block.end };
}
