import { groupByKey, median, readHeading } from "@tessary/shared-contracts";

/** A stretch of text in one font. Lengths are in points, from the lower left corner of the page. */
export interface PdfPiece {
  text: string;
  x: number;
  end: number;
  y: number;
  /** Of the type. */
  size: number;
}

interface Column {
  left: number;
  right: number;
}

export interface PdfLine extends PdfPiece {
  column: Column;
}

/** In many fonts a blank is narrower than a quarter. */
const BLANK_MIN_SIZES = 0.2;
/** A line that ends further from its column's edge does so on purpose. */
const SHORT_LINE_MIN_SIZES = 1.5;
const FULL_LINE_MIN_SHARE = 0.8;
/** A single sign in front of its line takes half a size. */
const INDENTATION_MIN_SIZES = 0.8;
/** What stands at the edge of so many pages is their number or title. */
const RUNNING_TITLE_MIN_PAGES = 3;
/** "12", "- 12 -", "12/340" or "第 12 页，共 340 页". */
const PAGE_NUMBER =
  /^[^\p{L}\p{N}]*(?:第\s*)?(\d{1,5})(?:\s*页)?(?:\s*(?:[/／，,]\s*共?|共)\s*\d{1,5}(?:\s*页)?)?[^\p{L}\p{N}]*$/u;

/** Where most paragraphs are indented, or stand apart, no other line begins one, but for headings. */
const MARKED_MIN_SHARE = 0.7;
const PARAGRAPHS_MIN_COUNT = 10;

/** Between two paragraphs that stand apart. */
const PARAGRAPH_MIN_GAPS = 1.35;
/** The lines of a large heading are further apart than those of the text. */
const PARAGRAPH_MIN_SIZES = 1.45;

const SENTENCE_END = /[。！？!?….][”’」』）)"']*$/;
const ONLY_CHINESE = /^[\p{Script=Han}，。、；：？！…“”《》（）]+$/u;

/** Some programs set quotation marks, or every third character, in a font of their own, and not in the order of reading. */
export function linesOfPage(pieces: readonly PdfPiece[]): PdfLine[] {
  const rows: PdfPiece[][] = [];
  for (const piece of pieces) {
    if (piece.text.trim() === "") continue;
    const row = rows.at(-1);
    const [first] = row ?? [];
    if (row && first && Math.abs(first.y - piece.y) < Math.max(first.size, piece.size) / 2) row.push(piece);
    else rows.push([piece]);
  }

  const lines: PdfLine[] = [];
  let column: Column = { left: Infinity, right: 0 };
  for (const row of rows) {
    const longest = row.reduce((best, piece) => (piece.text.length > best.text.length ? piece : best));
    const x = row.reduce((least, piece) => Math.min(least, piece.x), Infinity);
    const end = row.reduce((most, piece) => Math.max(most, piece.end), 0);
    const above = lines.at(-1);
    if (above && longest.y > above.y) column = { left: Infinity, right: 0 };
    column.left = Math.min(column.left, x);
    column.right = Math.max(column.right, end);
    lines.push({ text: withoutSetGaps(textOfRow(row)), x, end, y: longest.y, size: longest.size, column });
  }
  return lines;
}

/** Around figures in a Chinese text, programs leave a little room where nobody has typed a blank: "5 月 16 日". */
const SET_GAP = /(?<=\p{Script=Han}) (?=\d)|(?<=\p{Script=Han} ?\d+) (?=\p{Script=Han})/gu;

const withoutSetGaps = (text: string): string =>
  text.includes(" ") && !readHeading(text) ? text.replace(SET_GAP, "") : text;

function textOfRow(row: readonly PdfPiece[]): string {
  const pieces = row.toSorted((one, other) => one.x - other.x || other.end - one.end);
  let text = "";
  let end = pieces[0]?.x ?? 0;
  for (let at = 0; at < pieces.length; ) {
    const piece = pieces[at++] as PdfPiece;
    const inside: PdfPiece[] = [];
    while (isInside(pieces[at], piece)) inside.push(pieces[at++] as PdfPiece);
    if (piece.x - end > piece.size * BLANK_MIN_SIZES) text += " ";
    text += inside.length > 0 ? fillBlanks(piece.text, inside) : withoutStretching(piece);
    end = Math.max(end, piece.end);
  }
  return text.trim();
}

const isInside = (piece: PdfPiece | undefined, other: PdfPiece): boolean =>
  piece !== undefined && piece.x >= other.x && piece.end <= other.end && other.text.includes(" ");

/** "“ ”" and what was said. */
function fillBlanks(text: string, inside: readonly PdfPiece[]): string {
  const groups: PdfPiece[][] = [];
  for (const piece of inside) {
    const group = groups.at(-1);
    if (group && piece.x - (group.at(-1)?.end ?? 0) <= piece.size * BLANK_MIN_SIZES) group.push(piece);
    else groups.push([piece]);
  }
  const [first = "", ...parts] = text.split(/ +/);
  const filled = parts.map((part) => `${groups.length > 0 ? textOfRow(groups.shift() ?? []) : " "}${part}`);
  return [first, ...filled, ...groups.map(textOfRow)].join("");
}

/** Where a line was stretched to its column's width, blanks stand behind its characters that the author never typed. */
function withoutStretching({ text, x, end, size }: PdfPiece): string {
  const characters = text.replaceAll(" ", "");
  const blanks = text.length - characters.length;
  const isStretched = end - x - characters.length * size < blanks * size * BLANK_MIN_SIZES;
  return isStretched && ONLY_CHINESE.test(characters) ? characters : text;
}

/** Of a page with vertical or turned lines: each ends where it did. */
export function linesAsGiven(text: string): PdfLine[] {
  const nowhere = { x: 0, end: -Infinity, y: 0, size: 0, column: { left: 0, right: 0 } };
  return text.split("\n").map((line) => ({ text: line, ...nowhere }));
}

/** Sentences go on behind the end of a line, and of a page. */
export function joinLines(numberedPages: readonly (readonly PdfLine[])[]): string {
  const pages = inTheirColumns(withoutRunningTitles(withoutPageNumbers(numberedPages)));
  const columnWidth = median(
    [...new Set(pages.flat().map(({ column }) => column))].map(({ left, right }) => right - left),
  );
  const isRunningTitle = runningTitlesOf(pages);
  const hadRoomFor = (next: PdfLine, { end, size, column: { left, right } }: PdfLine) =>
    end < Math.max(right, left + columnWidth) - Math.max(size * SHORT_LINE_MIN_SIZES, widthOfBeginning(next));
  /** Words that belong together, such as "Mr. Hale", may have gone to the next line as one. */
  const isNearlyFull = ({ end, column: { left } }: PdfLine) => end > left + columnWidth * FULL_LINE_MIN_SHARE;
  const isIndented = ({ x, size, column }: PdfLine) => x > column.left + size * INDENTATION_MIN_SIZES;
  const pairs = pages.flat().flatMap((next, at, all) => (at > 0 ? { line: all[at - 1] as PdfLine, next } : []));
  const onOnePage = pairs.filter(({ line, next }) => line.column === next.column);
  const withinParagraphs = onOnePage.filter(
    ({ line, next }) => !SENTENCE_END.test(line.text) && !hadRoomFor(next, line),
  );
  const usualGap = median(withinParagraphs.map(({ line, next }) => line.y - next.y)) || Infinity;
  const isApart = (line: PdfLine, next: PdfLine) =>
    line.column === next.column &&
    line.y - next.y > Math.max(usualGap * PARAGRAPH_MIN_GAPS, line.size * PARAGRAPH_MIN_SIZES);
  const areMostly = (isMarked: (line: PdfLine, next: PdfLine) => boolean, among: typeof pairs) => {
    const behindRoom = among.filter(({ line, next }) => hadRoomFor(next, line));
    const marked = behindRoom.filter(({ line, next }) => isMarked(line, next));
    return behindRoom.length >= PARAGRAPHS_MIN_COUNT && marked.length >= behindRoom.length * MARKED_MIN_SHARE;
  };
  const areIndented = areMostly((_, next) => isIndented(next), pairs);
  const areApart = areMostly(isApart, onOnePage);
  const goesOn = (line: PdfLine, next: PdfLine) =>
    (!SENTENCE_END.test(line.text) ||
      ((areIndented || (areApart && line.column === next.column)) && !readHeading(next.text))) &&
    (!hadRoomFor(next, line) || (areApart && isNearlyFull(line) && line.column === next.column)) &&
    !isIndented(next) &&
    !(areApart && isApart(line, next)) &&
    Math.abs(line.size - next.size) < 1 &&
    !isRunningTitle(line) &&
    !isRunningTitle(next);

  const isDividedWord = createDividedWords(pages.flat());
  const parts: string[] = [];
  let last: { line: PdfLine; page: number } | undefined;
  for (const [page, lines] of pages.entries()) {
    for (const line of lines) {
      const pagesBetween = page - (last?.page ?? page);
      if (last && pagesBetween <= 1 && goesOn(last.line, line)) {
        if (isDividedWord(last.line, line)) parts.push(parts.pop()?.slice(0, -1) ?? "");
        else parts.push(meetInWords(last.line, line) ? " " : "");
      } else if (last) parts.push(pagesBetween === 0 ? "\n" : "\n\n".repeat(pagesBetween));
      parts.push(line.text);
      last = { line, page };
    }
  }
  return parts.join("");
}

/** What was printed around the text may have been wider. */
function inTheirColumns(pages: readonly (readonly PdfLine[])[]): PdfLine[][] {
  const columns = new Map<Column, Column>();
  for (const { column, x, end } of pages.flat()) {
    const { left, right } = columns.get(column) ?? { left: column.right, right: column.left };
    columns.set(column, { left: Math.min(left, x), right: Math.max(right, end) });
  }
  return pages.map((lines) => lines.map((line) => ({ ...line, column: columns.get(line.column) ?? line.column })));
}

const BEGINS_NO_LINE = "，。、；：？！…—”’“‘」』）》〉】";
const ENDS_NO_LINE = "“‘”’「『（《〈【";
const WITHOUT_BLANKS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303F\uFF00-\uFFEF]/u;
/** Of words that blanks part. */
const LETTER = "[!-~\u00C0-\u1FFF]";
/** What stands before the first place where a line can be divided: a word, or a character and the punctuation beside it. */
const BEGINNING = new RegExp(`^.+?(?:(?<![${ENDS_NO_LINE}])(?![${BEGINS_NO_LINE}])(?<!${LETTER}(?=${LETTER}))|$)`, "u");
const LETTERS = new RegExp(LETTER, "g");

/** At most, with the blank before a word. */
function widthOfBeginning({ text, x, end, size }: PdfLine): number {
  const [beginning = ""] = BEGINNING.exec(text) ?? [];
  const letters = beginning.match(LETTERS)?.length ?? 0;
  if (letters === 0) return beginning.length * size;
  const letterWidth = Math.max(size * 0.6, WITHOUT_BLANKS.test(text) ? 0 : ((end - x) / text.length) * 1.1);
  return (beginning.length - letters) * size + letters * letterWidth + size / 2;
}

const HYPHENATED_WORD = /\p{L}+(?:-\p{L}+)+/gu;
const WORD_MAX_CHARS = 40;

/** Whether a hyphen at the end of a line is the printer's, and not that of a word which has one elsewhere too. */
function createDividedWords(lines: readonly PdfLine[]): (line: PdfLine, next: PdfLine) => boolean {
  const words = new Set(lines.flatMap(({ text }) => text.toLowerCase().match(HYPHENATED_WORD) ?? []));
  return (line, next) => {
    const [first] = /[\p{L}-]+[-\u00AD\u2010]$/u.exec(line.text.slice(-WORD_MAX_CHARS)) ?? [];
    const [last] = /^\p{Ll}[\p{L}-]*/u.exec(next.text) ?? [];
    return first !== undefined && last !== undefined && !words.has((first + last).toLowerCase());
  };
}

/** Whether a blank stood between two lines. Quotation marks are the same in Chinese, so the next letter tells. */
function meetInWords(line: PdfLine, next: PdfLine): boolean {
  const end = line.text.slice(-WORD_MAX_CHARS);
  const [last = ""] = /[\p{L}\p{N}]?[^\p{L}\p{N}]*$/u.exec(end) ?? [];
  const [first = ""] = /^[^\p{L}\p{N}]*[\p{L}\p{N}]?/u.exec(next.text) ?? [];
  const areTied = /[\p{L}\p{N}][-—–]$/u.test(last) || /^[—–][\p{L}\p{N}]/u.test(first);
  return !areTied && !WITHOUT_BLANKS.test(last + first);
}

/** Some programs write what is printed above and below a page before its text, or behind it. */
const downThePage = (lines: readonly PdfLine[]): PdfLine[] => lines.toSorted((one, other) => other.y - one.y);

const edgesOf = (lines: readonly PdfLine[]): PdfLine[] => {
  const sorted = downThePage(lines);
  return [...new Set([sorted[0], sorted.at(-1)])].flatMap((line) => line ?? []);
};

/** Page numbers grow with the pages. Other numbers may be headings. */
function withoutPageNumbers(pages: readonly (readonly PdfLine[])[]): PdfLine[][] {
  const found = pages.flatMap((lines, page) =>
    edgesOf(lines).flatMap((line) => {
      const number = PAGE_NUMBER.exec(line.text)?.[1];
      return number === undefined ? [] : [{ line, lead: Number(number) - page }];
    }),
  );
  const leads = groupByKey(found, ({ lead }) => lead);
  const numbers = new Set(
    found.flatMap(({ line, lead }) => ((leads.get(lead)?.length ?? 0) >= RUNNING_TITLE_MIN_PAGES ? line : [])),
  );
  return pages.map((lines) => lines.filter((line) => !numbers.has(line)));
}

/**
 * Without what is printed above or below the text of one page after the other, or of every other page. A book may have the
 * names of its chapters nowhere else, so the first stays where it can be one.
 */
function withoutRunningTitles(pages: readonly (readonly PdfLine[])[]): PdfLine[][] {
  const apart = pages.flatMap((lines, page) => linesApart(lines).map((line) => ({ line, page })));
  const printed = new Set<PdfLine>();
  /** A chapter has its heading on its first page, above which mostly nothing is printed. */
  const isWrittenBefore = ({ line, page }: LineOfPage) => {
    const before = pages.slice(Math.max(0, page - 1), page + 1).flat();
    const text = before.map((other) => (other === line ? "\n" : other.text)).join("");
    return withoutBlanks(text).includes(withoutBlanks(line.text));
  };
  for (const found of groupByKey(apart, ({ line }) => printedName(line)).values()) {
    for (const run of runsOfPages(found)) {
      const [first] = run;
      const isName = first && readHeading(first.line.text) && !isWrittenBefore(first);
      if (run.length >= RUNNING_TITLE_MIN_PAGES) for (const { line } of run.slice(isName ? 1 : 0)) printed.add(line);
    }
  }
  return pages.map((lines) => lines.filter((line) => !printed.has(line)));
}

const withoutBlanks = (text: string): string => text.replace(/[^\S\n]+/g, "");

/** "12 长夜", "长夜 13" and "长夜 14/99" name the book on their pages, but "Chapter 1" and "Chapter 2" are two names. */
const printedName = ({ text }: PdfLine): string =>
  readHeading(text) ? text : text.replace(/^\d+\s+|\s+\d+(?:\/\d+)?$/g, "");

const APART_MIN_GAPS = 1.4;

/** The highest and the lowest line, where more room than usual or another size of type parts them from the text. */
function linesApart(lines: readonly PdfLine[]): PdfLine[] {
  if (lines.length < 3) return [];
  const usual = median(lines.slice(1).map((line, at) => Math.abs(line.y - (lines[at]?.y ?? 0))));
  const isApart = (line: PdfLine | undefined, neighbour: PdfLine | undefined) =>
    line &&
    neighbour &&
    (Math.abs(line.y - neighbour.y) > usual * APART_MIN_GAPS || Math.abs(line.size - neighbour.size) >= 1)
      ? line
      : [];
  const sorted = downThePage(lines);
  return [isApart(sorted[0], sorted[1]), isApart(sorted.at(-1), sorted.at(-2))].flat();
}

const withoutNumber = ({ text }: PdfLine): string => text.replace(/\d+/g, "");

/** A long book has many pages that end in "了。", but not one after the other. */
function runningTitlesOf(pages: readonly (readonly PdfLine[])[]): (line: PdfLine) => boolean {
  const edges = pages.flatMap((lines, page) => edgesOf(lines).map((line) => ({ line, page })));
  const titles = new Set<PdfLine>();
  for (const found of groupByKey(edges, ({ line }) => withoutNumber(line)).values()) {
    for (const run of runsOfPages(found)) {
      if (run.length >= RUNNING_TITLE_MIN_PAGES) for (const { line } of run) titles.add(line);
    }
  }
  return (line) => titles.has(line);
}

interface LineOfPage {
  line: PdfLine;
  page: number;
}

/** Lines of one page after the other, or of every other page. */
function runsOfPages(found: readonly LineOfPage[]): LineOfPage[][] {
  const runs: LineOfPage[][] = [];
  for (const next of found) {
    const run = runs.at(-1);
    if (run && next.page - (run.at(-1)?.page ?? 0) <= 2) run.push(next);
    else runs.push([next]);
  }
  return runs;
}
