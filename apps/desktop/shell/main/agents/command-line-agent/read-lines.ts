import { StringDecoder } from "node:string_decoder";

export interface LineReader {
  push(piece: Buffer | string): void;
  /** The stream is over: what stands behind the last line feed counts as a line. */
  end(): void;
}

/** Lines of a stream that arrives in pieces. Only a line feed ends one; a carriage return stays in it. */
export function readLines(onLine: (line: string) => void): LineReader {
  const decoder = new StringDecoder("utf8");
  // A line can be millions of characters long: its pieces are joined once, when it is complete.
  let pieces: string[] = [];

  function take(text: string): void {
    let start = 0;
    for (let end = text.indexOf("\n"); end >= 0; end = text.indexOf("\n", start)) {
      pieces.push(text.slice(start, end));
      start = end + 1;
      const line = pieces.join("");
      pieces = [];
      onLine(line);
    }
    if (start < text.length) pieces.push(text.slice(start));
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
