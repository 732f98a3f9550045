import { blocksOfRanges, type CharacterRange, type ParagraphRange, stripChapterMarkerLines } from "./derived-text";
import type { ParagraphBlock } from "./paragraph-blocks";

// How a model reads a long text in portions and says on which paragraphs its answer rests.

/** Of the paragraphs in one portion. A single paragraph that is longer makes a portion of its own. */
const SEGMENT_CHAR_LIMIT = 18_000;

/** Portions in the order of the text. None crosses a chapter; a paragraph on the edge of two is in both. */
export function buildExtractSegments(
  blocks: readonly ParagraphBlock[],
  chapters: readonly CharacterRange[],
): ParagraphRange[] {
  const ofChapters = blocksOfRanges(blocks, chapters).filter(({ paraStart, paraEnd }) => paraStart < paraEnd);
  const ranges = ofChapters.length > 0 ? ofChapters : [{ paraStart: 0, paraEnd: blocks.length }];
  return ranges.flatMap((range) => buildChapterSegments(blocks, range));
}

export function buildChapterSegments(blocks: readonly ParagraphBlock[], chapter: ParagraphRange): ParagraphRange[] {
  const segments: ParagraphRange[] = [];
  let { paraStart } = chapter;
  let length = 0;
  for (const [at, { start, end }] of blocks.slice(chapter.paraStart, chapter.paraEnd).entries()) {
    const para = chapter.paraStart + at;
    if (para > paraStart && length + end - start > SEGMENT_CHAR_LIMIT) {
      segments.push({ paraStart, paraEnd: para });
      paraStart = para;
      length = 0;
    }
    length += end - start;
  }
  if (paraStart < chapter.paraEnd) segments.push({ paraStart, paraEnd: chapter.paraEnd });
  return segments;
}

/** For each block the index of the chapter in which it begins; 0 outside of all chapters. */
export function buildBlockChapterMap(
  blocks: readonly ParagraphBlock[],
  chapters: readonly (CharacterRange & { index: number })[],
): number[] {
  let at = 0;
  return blocks.map(({ start }) => {
    while ((chapters[at]?.charEnd ?? Number.POSITIVE_INFINITY) <= start) at++;
    const chapter = chapters[at];
    return chapter && chapter.charStart <= start ? chapter.index : 0;
  });
}

/** The paragraphs with the numbers by which they are cited, and which numbers these are. */
export const numberedParagraphs = (text: string, blocks: readonly ParagraphBlock[], shown: ParagraphRange): string =>
  `${markedParagraphs(text, blocks, shown)}\n${citableParagraphs(shown)}`;

/** Without the marker lines that paragraphs take in where no blank lines part them. */
export const markedParagraphs = (
  text: string,
  blocks: readonly ParagraphBlock[],
  { paraStart, paraEnd }: ParagraphRange,
): string =>
  blocks
    .slice(paraStart, paraEnd)
    .map(({ start, end }, at) => `【P${paraStart + at}】${stripChapterMarkerLines(text.slice(start, end))}`)
    .join("\n\n");

/** Closes a prompt that shows these paragraphs. */
export const citableParagraphs = ({ paraStart, paraEnd }: ParagraphRange): string =>
  `（本片段段落号范围 P${paraStart}–P${paraEnd - 1}；paraRange 只能引用该范围内实际出现的段落号）`;

/** Models lay quotes out anew, but may not change a word of them. */
export function isQuoteInSpan(quote: string, spanText: string): boolean {
  const words = withoutWhiteSpace(quote);
  return words !== "" && withoutWhiteSpace(spanText).includes(words);
}

export const withoutWhiteSpace = (text: string): string => text.replace(/[\s\u0085]/g, "");
