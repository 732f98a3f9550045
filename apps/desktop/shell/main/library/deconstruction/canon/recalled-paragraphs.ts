import {
  type ChapterSpan,
  createNameFinder,
  type DeconEntity,
  type FindNames,
  spreadEvenly,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import type { Book } from "../pass-frame/open-pass";
import { isMadeUp } from "./named-entities";

const DECON_P2_RECALL_MAX_PARAGRAPHS = 40;
/** A longer paragraph is not shown whole. */
export const DECON_P2_RECALL_PARAGRAPH_DISPLAY_CHARS = 600;

const KEYWORD_SCORE = 1;
const NAME_SCORE = 2;

export interface CandidateParagraph {
  /** The number by which it is cited. */
  paraIndex: number;
  chapterIndex: number;
  charStart: number;
  charEnd: number;
  /** As the model gets to see it. */
  text: string;
}

type ChapteredText = Pick<Book, "derived" | "blocks" | "blocksOverlapping"> & {
  material: { chapters: readonly Pick<ChapterSpan, "index" | "charStart" | "charEnd">[] };
};

/** Those with the most keywords and names, from all parts of the book, in the order of the text. */
export async function recallByWords(
  book: ChapteredText,
  keywords: readonly string[],
  names: readonly string[],
): Promise<CandidateParagraph[]> {
  const scores = new Map(keywords.map((word) => [word, KEYWORD_SCORE]));
  for (const name of new Set(names)) scores.set(name, (scores.get(name) ?? 0) + NAME_SCORE);
  const findWords = createNameFinder(scores.keys());
  const chapterOf = chaptersOfParagraphs(book);
  const found: FoundParagraph[] = [];
  await mapInTurns(book.blocks.entries(), ([at, { start, end }]) => {
    if (chapterOf[at] === OUTSIDE) return;
    let score = 0;
    for (const word of findWords(book.derived.slice(start, end))) score += scores.get(word) ?? 0;
    const stretch = Math.floor((start / book.derived.length) * DECON_P2_RECALL_MAX_PARAGRAPHS);
    if (score > 0) found.push({ at, score, stretch });
  });
  const paragraphs = candidatesAt(book, chapterOf, strongestOfAllParts(found));
  return paragraphs.map((paragraph) => ({ ...paragraph, text: linesWithWords(paragraph.text, findWords) }));
}

interface FoundParagraph {
  at: number;
  score: number;
  /** Which of the equal parts of the book it begins in. */
  stretch: number;
}

/** One of each part, or the book would be judged by its beginning; then the strongest of the others while there is room. */
function strongestOfAllParts(found: readonly FoundParagraph[]): number[] {
  const ranked = found.toSorted((a, b) => b.score - a.score || a.at - b.at);
  const firstOfPart = new Map(ranked.toReversed().map((paragraph) => [paragraph.stretch, paragraph]));
  const chosen = [...new Set([...firstOfPart.values(), ...ranked])].slice(0, DECON_P2_RECALL_MAX_PARAGRAPHS);
  return chosen.map(({ at }) => at).sort((a, b) => a - b);
}

/** Without blank lines a paragraph is a whole chapter, and its two ends seldom hold what it was recalled for. */
function linesWithWords(text: string, findWords: FindNames): string {
  const lines = text.split("\n");
  if (text.length <= DECON_P2_RECALL_PARAGRAPH_DISPLAY_CHARS || lines.length === 1) return text;
  const shown = lines.map((line) => (findWords(line).size > 0 ? line : "……"));
  return shown.filter((line, at) => line !== "……" || shown[at - 1] !== line).join("\n");
}

/** Evenly apart, in the order of the text. */
export function sampleParagraphs(book: ChapteredText): CandidateParagraph[] {
  const chapterOf = chaptersOfParagraphs(book);
  const numbers = [...chapterOf.keys()].filter((at) => chapterOf[at] !== OUTSIDE);
  return candidatesAt(book, chapterOf, spreadEvenly(numbers, DECON_P2_RECALL_MAX_PARAGRAPHS));
}

/** What the text calls places, organizations and concepts. */
export const settingNames = (entities: readonly DeconEntity[]): string[] =>
  entities
    .filter((entity) => !isMadeUp(entity) && entity.type !== "person" && entity.type !== "item")
    .flatMap(({ canonicalName, aliases }) => [canonicalName, ...aliases]);

const candidatesAt = (
  { derived, blocks }: ChapteredText,
  chapterOf: Int32Array,
  numbers: readonly number[],
): CandidateParagraph[] =>
  numbers.flatMap((paraIndex) => {
    const [block, chapterIndex = OUTSIDE] = [blocks[paraIndex], chapterOf[paraIndex]];
    if (!block || chapterIndex === OUTSIDE) return [];
    const { start: charStart, end: charEnd } = block;
    const text = stripChapterMarkerLines(derived.slice(charStart, charEnd));
    return [{ paraIndex, chapterIndex, charStart, charEnd, text }];
  });

/** Of a paragraph that lies in no chapter, and takes no part. */
const OUTSIDE = -1;

/** The index of the chapter, by the number of the paragraph. One on the edge of two chapters belongs to the first. */
function chaptersOfParagraphs({ blocks, blocksOverlapping, material }: ChapteredText): Int32Array {
  const chapterOf = new Int32Array(blocks.length).fill(OUTSIDE);
  for (const chapter of material.chapters) {
    const { paraStart, paraEnd } = blocksOverlapping(chapter);
    for (let at = paraStart; at < paraEnd; at++) if (chapterOf[at] === OUTSIDE) chapterOf[at] = chapter.index;
  }
  return chapterOf;
}
