export interface SentenceSpan {
  text: string;
  start: number;
  end: number;
}

/** The sentences without their end marks. Neither "." nor "…" ends one. */
export function splitSentenceSpans(text: string): SentenceSpan[] {
  return Array.from(text.matchAll(/[^。！？!?]+/g), ({ 0: piece, index }) => {
    const sentence = piece.trim();
    const start = index + piece.length - piece.trimStart().length;
    return { text: sentence, start, end: start + sentence.length };
  }).filter((sentence) => sentence.text !== "");
}
