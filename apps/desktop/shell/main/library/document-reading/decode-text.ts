/** With a larger share of characters that could not be read, a text probably has another encoding. */
export const NON_UTF8_SUSPECT_RATIO = 0.03;

const REPLACEMENT = "\uFFFD";

/** Reads every file as UTF-8, without its byte-order mark. */
export const decodeTextDocument = (bytes: Uint8Array): string => new TextDecoder().decode(bytes);

/** How much of a file is not UTF-8, from 0 to 1. */
export function utf8ReplacementCharRatio(bytes: Uint8Array): number {
  const text = new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
  if (text === "") return 0;
  let count = 0;
  for (let at = text.indexOf(REPLACEMENT); at !== -1; at = text.indexOf(REPLACEMENT, at + 1)) count++;
  return count / text.length;
}
