/** A stretch of a text from one mark to another. */
export interface MarkedSpan {
  /** With both marks. */
  start: number;
  end: number;
  /** What stands between them. */
  inner: string;
}

/**
 * The next stretch between two marks from an offset on. Hostile texts make patterns try each opening against the whole
 * rest; where this finds no closing mark, there is none for any later opening either, and the caller is done.
 */
export function between(text: string, from: number, open: string, close: string): MarkedSpan | undefined {
  const start = text.indexOf(open, from);
  if (start === -1) return undefined;
  const closing = text.indexOf(close, start + open.length);
  if (closing === -1) return undefined;
  return { start, end: closing + close.length, inner: text.slice(start + open.length, closing) };
}
