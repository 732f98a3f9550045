/** Lines without a blank one between them. Offsets leave out the blanks around the block, not those inside it. */
export interface ParagraphBlock {
  start: number;
  end: number;
  lineCount: number;
}

/** Blanks of the indexes that count paragraphs. An ideographic space is part of the prose it indents. */
const BLANKS = " \t\v\f\r";

export function scanParagraphBlocks(text: string): ParagraphBlock[] {
  const blocks: ParagraphBlock[] = [];
  let open: ParagraphBlock | undefined;
  for (let lineStart = 0; lineStart < text.length; ) {
    const lineFeed = text.indexOf("\n", lineStart);
    const lineEnd = lineFeed === -1 ? text.length : lineFeed;
    const start = skipBlanks(text, lineStart, lineEnd);
    if (start === lineEnd) {
      open = undefined;
    } else {
      if (!open) {
        open = { start, end: start, lineCount: 0 };
        blocks.push(open);
      }
      open.end = endBeforeBlanks(text, start, lineEnd);
      open.lineCount++;
    }
    lineStart = lineEnd + 1;
  }
  return blocks;
}

function skipBlanks(text: string, start: number, end: number): number {
  let at = start;
  while (at < end && BLANKS.includes(text.charAt(at))) at++;
  return at;
}

function endBeforeBlanks(text: string, start: number, end: number): number {
  let at = end;
  while (at > start && BLANKS.includes(text.charAt(at - 1))) at--;
  return at;
}
