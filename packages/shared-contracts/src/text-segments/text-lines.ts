export interface TextLine {
  /** Counted from 0. */
  index: number;
  start: number;
  /** The offset of the line feed, or the text's length on the last line. */
  end: number;
  trimmed: string;
}

const THEMATIC_BREAK = /^(?:-[ \t]*-[ \t]*-[- \t]*|_[ \t]*_[ \t]*_[_ \t]*|\*[ \t]*\*[ \t]*\*[* \t]*)$/;

export function scanLines(text: string): TextLine[] {
  const lines: TextLine[] = [];
  for (let start = 0; start <= text.length; ) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed === -1 ? text.length : lineFeed;
    lines.push({ index: lines.length, start, end, trimmed: text.slice(start, end).trim() });
    start = end + 1;
  }
  return lines;
}

/** The line without the "#" marks of a Markdown heading. */
export function stripAtx(line: string): string {
  return line.replace(/^#{1,6}[ \t]+/, "");
}

/** A trimmed line such as "---" or "* * *", which divides scenes. */
export function isThematicBreak(line: string): boolean {
  return THEMATIC_BREAK.test(line);
}
