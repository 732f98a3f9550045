import { isUtf8 } from "node:buffer";

const SAMPLE_BYTES = 4096;

/** The text of a file from any editor, with line feeds as its only line ends. Never fails. */
export function decodeFileToUtf8(bytes: Uint8Array): string {
  return normalizeNewlines(decodeWithLineEnds(bytes));
}

/** CR LF and lone CR become LF. */
export function normalizeNewlines(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/**
 * The byte order of UTF-16 text without a mark, told by the zero bytes of its Latin letters. Chinese text has too
 * few of them and is not recognised.
 */
export function sniffBomlessUtf16(bytes: Uint8Array): "utf-16le" | "utf-16be" | undefined {
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  if (sample.length < 4 || !sample.includes(0)) return undefined;
  let even = 0;
  let odd = 0;
  for (const [offset, byte] of sample.entries()) {
    if (byte !== 0) continue;
    if (offset % 2 === 0) even++;
    else odd++;
  }
  const pairs = Math.floor(sample.length / 2);
  if (odd > 0.6 * pairs && even < 0.1 * pairs) return "utf-16le";
  if (even > 0.6 * pairs && odd < 0.1 * pairs) return "utf-16be";
  return undefined;
}

/** The same with the line ends that the file has. */
export function decodeWithLineEnds(bytes: Uint8Array): string {
  if (startsWith(bytes, 0xef, 0xbb, 0xbf)) return decodeAs("utf-8", bytes);
  if (startsWith(bytes, 0xff, 0xfe)) return decodeAs("utf-16le", bytes);
  if (startsWith(bytes, 0xfe, 0xff)) return decodeAs("utf-16be", bytes);
  const utf16 = sniffBomlessUtf16(bytes);
  if (utf16) return decodeAs(utf16, bytes);
  return isUtf8(bytes) ? decodeAs("utf-8", bytes) : decodeDamaged(bytes);
}

/**
 * Not strict UTF-8: a GBK file, or a UTF-8 file with a few broken bytes. The reading with fewer replacement
 * characters is right, so that one damaged byte does not garble a whole chapter.
 */
function decodeDamaged(bytes: Uint8Array): string {
  const gbk = decodeAs("gbk", bytes);
  const utf8 = decodeAs("utf-8", bytes);
  return countReplaced(utf8) < countReplaced(gbk) ? utf8 : gbk;
}

function decodeAs(encoding: string, bytes: Uint8Array): string {
  return new TextDecoder(encoding).decode(bytes);
}

function countReplaced(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\ufffd"); at !== -1; at = text.indexOf("\ufffd", at + 1)) count++;
  return count;
}

function startsWith(bytes: Uint8Array, ...mark: number[]): boolean {
  return mark.every((byte, at) => bytes[at] === byte);
}
