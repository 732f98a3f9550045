import type { ChapterSpan } from "./chapter-split";
import { HANZI_NUMERAL_CLASS, matchHeadingLine, UNIT_CHARS } from "./heading-patterns";
import { stripAtx } from "./text-lines";

// Chapters of a material are counted by position, but people and models speak of them by the numbers in their headings.

export interface ChapterHeading {
  chapterIndex: number;
  headingLine: string | null;
  title: string | null;
  label: string;
  /** As the heading line gives it, whatever the chapter's position is. */
  number: number | null;
}

/** The first group is the number. */
export const CHAPTER_HEADING_NUM_RE = new RegExp(
  `^[【[]?第\\s*([0-9０-９]+|[${HANZI_NUMERAL_CLASS}]{1,8})\\s*[${UNIT_CHARS.join("")}]`,
);
export const HEADING_NUM_EN_RE = /^(?:Chapter|chapter|CHAPTER)[ \t]+([0-9０-９]+)/;

const HEADING_LINE_MAX_CHARS = 40;
/** A title of one character stands in any line by chance. */
const HEADING_TITLE_BELT_MIN_CHARS = 2;

const DIGITS_BY_VALUE = ["零〇", "一壹", "二两贰", "三叁", "四肆", "五伍", "六陆", "七柒", "八捌", "九玖"];
const CN_DIGITS = new Map(DIGITS_BY_VALUE.flatMap((digits, value) => [...digits].map((digit) => [digit, value])));
const CN_UNITS = new Map(
  ["十拾", "百佰", "千仟", "万萬"].flatMap((units, power) => [...units].map((unit) => [unit, 10 ** (power + 1)])),
);
const TEN_THOUSAND = 10_000;

/** Null where the text is no number that a chapter can have. */
export function parseChapterHeadingNumber(raw: string): number | null {
  const text = raw.replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0));
  if (/^[0-9]+$/.test(text)) return safeInteger(Number(text));

  const digits = Array.from(text, (character) => CN_DIGITS.get(character));
  const value = digits.includes(undefined) ? valueWithUnits(text) : Number(digits.join(""));
  return value === null || value === 0 ? null : safeInteger(value);
}

const safeInteger = (value: number): number | null => (Number.isSafeInteger(value) ? value : null);

function valueWithUnits(text: string): number | null {
  let total = 0;
  let section = 0;
  let pending = 0;
  for (const character of text) {
    const digit = CN_DIGITS.get(character);
    const unit = CN_UNITS.get(character);
    if (digit !== undefined) {
      pending = digit;
    } else if (unit === TEN_THOUSAND) {
      total += (section + pending) * unit;
      section = 0;
      pending = 0;
    } else if (unit !== undefined) {
      section += (pending || 1) * unit;
      pending = 0;
    } else {
      return null;
    }
  }
  return total + section + pending;
}

/** By chapter index. The offsets of the chapters are those of `derived`. */
export function buildChapterHeadings(derived: string, chapters: readonly ChapterSpan[]): Map<number, ChapterHeading> {
  return new Map(
    chapters.map(({ index, title: given, charStart, charEnd }) => {
      const title = given?.trim() || null;
      const headingLine = headingLineOf(firstLineOf(derived, charStart, charEnd), title);
      const label = headingLine ?? (title ? `《${title}》` : labelOfUntitled(index, chapters.length));
      return [index, { chapterIndex: index, headingLine, title, label, number: numberOf(headingLine) }];
    }),
  );
}

export function firstLineOf(derived: string, charStart: number, charEnd: number): string {
  const lineFeed = derived.indexOf("\n", charStart);
  const end = lineFeed === -1 ? charEnd : Math.min(lineFeed, charEnd);
  return stripAtx(derived.slice(charStart, end).trim());
}

function headingLineOf(firstLine: string, title: string | null): string | null {
  const hasTitle = title !== null && title.length >= HEADING_TITLE_BELT_MIN_CHARS && firstLine.includes(title);
  const isHeading = firstLine !== "" && firstLine.length <= HEADING_LINE_MAX_CHARS;
  if (isHeading && (hasTitle || matchHeadingLine(firstLine))) return firstLine;
  return title && matchHeadingLine(title) ? title : null;
}

function numberOf(headingLine: string | null): number | null {
  if (headingLine === null) return null;
  const number = (CHAPTER_HEADING_NUM_RE.exec(headingLine) ?? HEADING_NUM_EN_RE.exec(headingLine))?.[1];
  return number === undefined ? null : parseChapterHeadingNumber(number);
}

const labelOfUntitled = (index: number, chapterCount: number): string =>
  index === 0 && chapterCount > 1 ? "简介（卷首）" : "正文（无章标）";

export function chapterShortLabel(heading: ChapterHeading | undefined, chapterIndex: number): string {
  return typeof heading?.number === "number" ? `第 ${heading.number} 章` : chapterFullLabel(heading, chapterIndex);
}

export const chapterFullLabel = (heading: ChapterHeading | undefined, chapterIndex: number): string =>
  heading?.label ?? `材料章 ${chapterIndex}`;

/** "第 1、3 章" where all are numbered. */
export function joinChapterShortLabels(labels: readonly string[]): string {
  const numbers = labels.map((label) => /^第 ([0-9]+) 章$/.exec(label)?.[1]);
  return labels.length === 0 || numbers.includes(undefined) ? labels.join("、") : `第 ${numbers.join("、")} 章`;
}

export function chapterRangeLabel(
  headings: ReadonlyMap<number, ChapterHeading>,
  fromIndex: number,
  toIndex: number,
): string {
  const [from, to] = [headings.get(fromIndex), headings.get(toIndex)];
  if (typeof from?.number === "number" && typeof to?.number === "number") {
    if (from.number === to.number) return `第 ${from.number} 章`;
    if (to.number - from.number === toIndex - fromIndex) return `第 ${from.number}-${to.number} 章`;
  }
  return `从${chapterFullLabel(from, fromIndex)}到${chapterFullLabel(to, toIndex)}`;
}
