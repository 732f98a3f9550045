import { isHtmlElement } from "../markdown/html-elements";

export interface TextStats {
  /** Without white space: the figure that authors count in. */
  chars: number;
  totalChars: number;
  cjkChars: number;
  /** Each Han character is one. */
  words: number;
  lines: number;
  /** Parted by blank lines. */
  paragraphs: number;
}

export const EMPTY_STATS: TextStats = { chars: 0, totalChars: 0, cjkChars: 0, words: 0, lines: 0, paragraphs: 0 };

const SPACE = 1;
const CJK = 2;
const WESTERN = 3;
/** Holds a western word together where it stands between two letters. */
const JOINER = 4;
const OTHER = 5;

const LINE_FEED = 10;

/** By code unit. A text of five million characters is counted while its author types. */
const kinds = new Uint8Array(0x10000).fill(OTHER);
const mark = (kind: number, ranges: readonly (readonly [number, number])[]) => {
  for (const [first, last] of ranges) kinds.fill(kind, first, last + 1);
};
for (let code = 0; code < kinds.length; code++) {
  if (/\s/.test(String.fromCharCode(code))) kinds[code] = SPACE;
}
mark(CJK, [
  [0x3040, 0x30ff],
  [0x3400, 0x4dbf],
  [0x4e00, 0x9fff],
  [0xf900, 0xfaff],
  [0xff66, 0xff9f],
  [0xac00, 0xd7af],
]);
mark(WESTERN, [
  [0x30, 0x39],
  [0x41, 0x5a],
  [0x61, 0x7a],
  [0xc0, 0x24f],
]);
mark(JOINER, [
  [0x27, 0x27],
  [0x2d, 0x2d],
  [0x2019, 0x2019],
]);

export function countText(text: string | null | undefined): TextStats {
  if (!text) return EMPTY_STATS;
  let [chars, cjkChars, westernWords, lines, paragraphs] = [0, 0, 0, 1, 0];
  let before = SPACE;
  let beforeThat = SPACE;
  /** Line breaks since the last character that is seen. */
  let breaks = 2;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    const kind = kinds[code];
    if (kind === CJK) cjkChars++;
    else if (kind === WESTERN && before !== WESTERN && !(before === JOINER && beforeThat === WESTERN)) westernWords++;
    if (kind !== SPACE) {
      chars++;
      if (breaks > 1) paragraphs++;
      breaks = 0;
    } else if (code === LINE_FEED) {
      lines++;
      breaks++;
    }
    beforeThat = before;
    before = kind as number;
  }
  return { chars, totalChars: text.length, cjkChars, words: cjkChars + westernWords, lines, paragraphs };
}

const TAG =
  /<!--[\s\S]*?-->|<\/?([a-z][a-z\d]*)(?:\s+[a-z_:][\w:.-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+))?)*\s*\/?>/gi;

/** Comments and tags become one blank each. Words in angle brackets, such as "<林晚>", are the author's. */
export function stripMarkup(html: string): string {
  if (!html.includes("<")) return html;
  return html.replace(TAG, (found, element?: string) =>
    !element || isHtmlElement(element.toLowerCase()) ? " " : found,
  );
}

export const countMarkup = (html: string): TextStats => countText(stripMarkup(html));
