import { withoutByteOrderMark } from "../text/byte-order-mark";

/** Hangul, CJK punctuation, kana, ideographs and full-width forms: scripts that put no space between words. */
const ENDS_WITHOUT_SPACE =
  /[\n \u1100-\u11FF\u3000-\u30FF\u3130-\u318F\u3400-\u4DBF\u4E00-\u9FFF\uAC00-\uD7AF\uF900-\uFAFF\uFF00-\uFFEF\u{20000}-\u{2FA1F}]$/u;

/** Adds to a text kept in pieces, with a space where the script before it wants one. */
export function appendText(pieces: string[], next: string): void {
  const previous = pieces.at(-1);
  if (previous !== undefined && !ENDS_WITHOUT_SPACE.test(previous.slice(-2))) pieces.push(" ");
  pieces.push(next);
}

export function normalizeContent(content: string): string {
  return withoutByteOrderMark(content).replace(/\r\n?/g, "\n");
}

/** Milliseconds of a time such as "1:02:03,5". Hours may be missing, and ",5" is half a second. */
export function readTime(time: string): number {
  const [fraction = "", seconds, minutes, hours = 0] = time.split(/[:.,]/).reverse();
  const wholeSeconds = (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds);
  return wholeSeconds * 1000 + Number(fraction.padEnd(3, "0"));
}
