/** What would be read as Markdown, in the order of escaping. "^" means the start of the piece, not of every line. */
const EDITOR_ESCAPES: readonly (readonly [RegExp, string])[] = [
  [/\\/g, "\\\\"],
  [/\*/g, "\\*"],
  [/^-/, "\\-"],
  [/^\+ /, "\\+ "],
  [/^(#{1,6}) /, "\\$1 "],
  [/`/g, "\\`"],
  [/^~~~/, "\\~~~"],
  [/\[/g, "\\["],
  [/\]/g, "\\]"],
  [/^>/, "\\>"],
  [/^(\d+)\. /, "$1\\. "],
];

/** Below a line of text, a run of "=" would make a heading of it. */
const SETEXT_UNDERLINE_AT_START = /^=+(?=[ \t]*(?:\n|$))/;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;

/** A piece of plain text as Markdown that reads the same. */
export function escapeEditorText(text: string): string {
  const escaped = EDITOR_ESCAPES.reduce((piece, [found, written]) => piece.replace(found, written), text);
  return escapeUnderscoreRuns(escaped.replace(SETEXT_UNDERLINE_AT_START, "\\$&"));
}

/** Underscores inside a word mean nothing, those at its edge would make emphasis. Han characters are letters. */
export function escapeUnderscoreRuns(text: string): string {
  return text.replace(/_+/g, (run, at: number) => {
    const neighbours = [text.charAt(at - 1), text.charAt(at + run.length)];
    return neighbours.every((character) => LETTER_OR_DIGIT.test(character)) ? run : run.replaceAll("_", "\\_");
  });
}
