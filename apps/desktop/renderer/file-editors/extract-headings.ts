export interface OutlineHeading {
  /** From 1 to 6. */
  level: number;
  text: string;
  /** Of the text, from 0. */
  line: number;
}

const HEADING = /^(#{1,6})\s+(.+)/;

/** Every line that looks like a heading, also in code and front matter. */
export function extractHeadings(content: string): OutlineHeading[] {
  return content.split("\n").flatMap((text, line) => {
    const [, marks, title] = HEADING.exec(text) ?? [];
    return marks && title ? { level: marks.length, text: title.trim(), line } : [];
  });
}
