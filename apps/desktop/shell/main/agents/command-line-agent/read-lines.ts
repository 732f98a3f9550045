import { StringDecoder } from "node:string_decoder";

export interface LineReader {
  push(piece: Buffer | string): void;
  /** The stream is over: what stands behind the last line feed counts as a line. */
  end(): void;
}

const MEGABYTE = 1024 * 1024;
/** In characters. Nothing that makes sense is as long, and the memory for it is not endless. */
export const LONGEST_LINE = 64 * MEGABYTE;

/**
 * Lines of a stream that arrives in pieces. Only a line feed ends one; a carriage return stays in it. A line that gets
 * too long ends the reading, and nothing of it or behind it is taken.
 */
export function readLines(onLine: (line: string) => void, onEndlessLine?: () => void): LineReader {
  const decoder = new StringDecoder("utf8");
  // A line can be millions of characters long: its pieces are joined once, when it is complete.
  let pieces: string[] = [];
  let openLength = 0;

  function take(text: string): void {
    if (openLength > LONGEST_LINE) return;
    let start = 0;
    for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
      pieces.push(text.slice(start, end));
      start = end + 1;
      const line = pieces.join("");
      pieces = [];
      openLength = 0;
      onLine(line);
    }
    if (start === text.length) return;
    pieces.push(text.slice(start));
    openLength += text.length - start;
    if (openLength <= LONGEST_LINE) return;
    pieces = [];
    onEndlessLine?.();
  }

  return {
    push: (piece) => take(typeof piece === "string" ? piece : decoder.write(piece)),
    end() {
      take(decoder.end());
      const rest = pieces.join("");
      pieces = [];
      if (rest) onLine(rest);
    },
  };
}
