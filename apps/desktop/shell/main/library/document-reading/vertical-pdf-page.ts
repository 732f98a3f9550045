import type { PdfPiece } from "./pdf-lines";

/** As the reader of PDFs gives a stretch of text. */
export interface PdfText {
  str: string;
  /** Its last two numbers are the place where it begins, from the lower left corner. */
  transform: number[];
  width: number;
  height: number;
  /** Its font is made for vertical lines. */
  isVertical: boolean;
}

/** Whether most characters of a page stand below each other. Programs without a font for that place each by itself. */
export function isWrittenDownwards(texts: readonly PdfText[]): boolean {
  let downwards = 0;
  let onwards = 0;
  let above: PdfPiece | undefined;
  for (const text of texts) {
    if (text.str.trim() === "") continue;
    const piece = turnedPiece(text);
    const isBelow = above && Math.abs(above.y - piece.y) < piece.size / 2 && piece.x > above.x;
    if (text.isVertical || (text.str.length === 1 && isBelow)) downwards += text.str.length;
    else onwards += text.str.length;
    above = piece;
  }
  return downwards > onwards;
}

/** The text as if the page lay on its left side, where the lines run from left to right and one below the other. */
export function turnedPiece({ str, transform, width, height, isVertical }: PdfText): PdfPiece {
  const [, slope = 0, slant = 0, upright = 0, x = 0, y = 0] = transform;
  const size = Math.hypot(slant, upright);
  const length = isVertical ? height : slope !== 0 ? width : size * str.length;
  return { text: withHorizontalMarks(str), x: TOP - y, end: TOP - y + length, y: x, size };
}

/** No page is higher, and the places of lines are counted from 0. */
const TOP = 20_000;

/** Each behind the one that fonts put in its place in vertical lines. */
const MARKS =
  "︐，︑、︒。︓：︔；︕！︖？︗〖︘〗︙…︰‥︱—︲–︵（︶）︷｛︸｝︹〔︺〕︻【︼】︽《︾》︿〈﹀〉﹁「﹂」﹃『﹄』﹇［﹈］";

const withHorizontalMarks = (text: string): string =>
  text.replace(/[\uFE10-\uFE19\uFE30-\uFE48]/g, (mark) => MARKS.charAt(MARKS.indexOf(mark) + 1));
