import { blocksOfRanges, type CharacterRange, type ParagraphBlock } from "@tessary/shared-contracts";

/** The characters of each chapter's paragraphs. What stands between paragraphs is no part of the story. */
export function chapterCharCounts(blocks: readonly ParagraphBlock[], chapters: readonly CharacterRange[]): number[] {
  const ranges = blocksOfRanges(blocks, chapters);
  return chapters.map(({ charStart, charEnd }, at) => {
    const { paraStart = 0, paraEnd = 0 } = ranges[at] ?? {};
    return blocks
      .slice(paraStart, paraEnd)
      .reduce((count, { start, end }) => count + Math.min(end, charEnd) - Math.max(start, charStart), 0);
  });
}
