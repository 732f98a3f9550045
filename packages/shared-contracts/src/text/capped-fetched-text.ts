import { cutText } from "./cut-text";

/** What a tool shows of a text that it fetched, with a note where the rest was cut off. */
export function capFetchedText(text: string, maxChars: number): { text: string; truncated: boolean } {
  const note = `…\n\n[已截断，原文 ${text.length} 字符，仅保留前 ${maxChars}]`;
  return { text: cutText(text, maxChars, note), truncated: text.length > maxChars };
}
