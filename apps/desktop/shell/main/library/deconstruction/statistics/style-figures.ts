import {
  type DeconStatsPayload,
  readHeading,
  splitParagraphBlocks,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { deconDistribution } from "./distribution";

/** A mark stays with the sentence that it ends. A line feed ends none. */
const SENTENCE_END_RE = /(?<=[。！？!?…])/;
const LAST_LINE_OF_PARAGRAPH_RE = /[。！？!?….—～~][”’"'」』）)》】\s]*$/;
const DECON_DIALOGUE_MARK_RE = /[「『“]/;

export function measureStyle(derived: string): DeconStatsPayload["styleStats"] {
  const text = stripChapterMarkerLines(derived);
  const lines = filledPieces(text.split("\n"));
  const spoken = lines.filter((line) => DECON_DIALOGUE_MARK_RE.test(line));
  return {
    sentenceChars: deconDistribution(filledPieces(text.split(SENTENCE_END_RE)).map(({ length }) => length)),
    paragraphChars: deconDistribution(splitParagraphBlocks(withBlankLines(text)).map(({ start, end }) => end - start)),
    dialogueLineRatio: lines.length === 0 ? 0 : spoken.length / lines.length,
  };
}

/** Many books part their paragraphs by a line break alone. One inside a sentence only keeps to the width of a page. */
const withBlankLines = (text: string): string =>
  text
    .split("\n")
    .map((line) => (LAST_LINE_OF_PARAGRAPH_RE.test(line) || readHeading(line.trim()) ? `${line}\n` : line))
    .join("\n");

const filledPieces = (pieces: readonly string[]): string[] => pieces.map((piece) => piece.trim()).filter(Boolean);
