import { type DeconStatsPayload, splitParagraphBlocks, stripChapterMarkerLines } from "@tessary/shared-contracts";
import { deconDistribution } from "./distribution";

/** A mark stays with the sentence that it ends. A line feed ends none. */
const SENTENCE_END_RE = /(?<=[。！？!?…])/;
const DECON_DIALOGUE_MARK_RE = /[「『“]/;

export function measureStyle(derived: string): DeconStatsPayload["styleStats"] {
  const text = stripChapterMarkerLines(derived);
  const lines = filledPieces(text.split("\n"));
  const spoken = lines.filter((line) => DECON_DIALOGUE_MARK_RE.test(line));
  return {
    sentenceChars: deconDistribution(filledPieces(text.split(SENTENCE_END_RE)).map(({ length }) => length)),
    paragraphChars: deconDistribution(splitParagraphBlocks(text).map(({ start, end }) => end - start)),
    dialogueLineRatio: lines.length === 0 ? 0 : spoken.length / lines.length,
  };
}

const filledPieces = (pieces: readonly string[]): string[] => pieces.map((piece) => piece.trim()).filter(Boolean);
