/** One line of a chapter, which in prose is a paragraph. */
export interface TextLine {
  start: number;
  /** Behind the line feed. */
  end: number;
  /** Without its line break. */
  text: string;
}

export interface ScanLine extends TextLine {
  /** A heading, a list item, a rule or the like: no prose, though no mask either. */
  structural: boolean;
}

const STRUCTURAL_FORMS = [
  // Marks of Markdown blocks.
  /^\s{0,3}(?:#{1,6}\s|>|[-*+]\s|\d{1,3}[.)]\s|\|)/,
  // Horizontal rules.
  /^\s{0,3}(?:(?:-\s*){3,}|(?:\*\s*){3,}|(?:_\s*){3,})$/,
  // Chapter headings.
  /^\s*第[\d零一二三四五六七八九十百千万两]+[章节卷回幕]/,
];

export function splitScanLines(text: string): ScanLine[] {
  return splitLines(text).map((line) => ({ ...line, structural: isStructuralLine(line.text) }));
}

export function isStructuralLine(lineText: string): boolean {
  return STRUCTURAL_FORMS.some((form) => form.test(lineText));
}

/** Nothing comes behind a last line feed: a text that ends with one has no empty line after it. */
export function splitLines(text: string): TextLine[] {
  const lines: TextLine[] = [];
  for (let start = 0; start < text.length; ) {
    const lineFeed = text.indexOf("\n", start);
    const end = lineFeed === -1 ? text.length : lineFeed + 1;
    const content = text.slice(start, lineFeed === -1 ? end : lineFeed);
    lines.push({ start, end, text: content.endsWith("\r") ? content.slice(0, -1) : content });
    start = end;
  }
  return lines;
}
