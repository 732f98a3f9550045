import { countCodePoints } from "../text/code-points";

/** The ASCII full stop is not among them: it counts as prose. */
export const NON_PROSE_CHARS: ReadonlySet<string> = new Set([
  ..." \t\r\n\u3000",
  ..."。．！？；，、：…—―–·",
  ..."!?,;:'`^~\"",
  ..."“”‘’「」『』《》〈〉【】〔〕()（）[]｛｝{}",
  ..."|\\/*_+-=<>#$%&@",
]);

export function isProseChar(character: string): boolean {
  return !NON_PROSE_CHARS.has(character) && !/\s/.test(character);
}

/** Han characters, letters and digits. The signals of a draft count by another set of marks. */
export function countProseChars(text: string): number {
  let count = 0;
  for (const character of text) if (isProseChar(character)) count++;
  return count;
}

/** Punctuation included: the usual length of a Chinese text. */
export function countNonWhitespace(text: string): number {
  return countCodePoints(text.replace(/\s+/g, ""));
}
