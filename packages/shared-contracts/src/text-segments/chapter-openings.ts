import { median } from "../text/statistics";
import { type PlacedHeading, readCountedHeadings, withoutLoneNumbers } from "./counted-headings";
import {
  HEADING_MAX_CHARS,
  type HeadingLevel,
  type HeadingLine,
  looksLikeTitle,
  readHeading,
  readHeadingWithoutGap,
  SENTENCE_END,
} from "./heading-patterns";
import { stripAtx, type TextLine } from "./text-lines";

export interface ChapterOpening {
  start: number;
  title: string | null;
  format: string;
}

/** How the book marks its chapters. `depth` is that of its Markdown headings, where they are such. */
interface ChapterRule {
  level: HeadingLevel;
  depth: number | null;
}

interface BookHeading extends PlacedHeading {
  /** Volumes stand above chapters. */
  isAbove: boolean;
  /** Equal where two headings say the same. */
  name: string;
  volumeName: string | null;
}

/** Fewer may as well stand in the text by chance. */
const MIN_HEADINGS_OF_LEVEL = 3;
/** Sentences mostly speak of chapters that have a heading anyway. */
const MIN_FURTHER_HEADINGS = 10;
/** A shorter row of numbers may as well be a list. */
const MIN_COUNTED_HEADINGS = 10;
/** With the one behind them, headings without text between are a contents page. */
const MIN_LISTED_BEFORE_LAST = 2;

const LEVELS_DOWNWARDS: HeadingLevel[] = ["volume", "chapter", "marked", "small"];
const PAGE_NUMBER = /(?:[.．·・…‥]{2}|…|\t|[ \u3000]{2})[\s.．·・…‥]*[0-9０-９]+$/;
const PAGE_NUMBER_MAX_CHARS = 100;

/** Where chapters begin: at headings of the book's own kind, or above it, that have a text of their own. */
export function findChapterOpenings(lines: readonly TextLine[]): ChapterOpening[] {
  const headings = headingsOfBook(lines);
  const comesAgain = laterOccurrences(headings);
  const titleBelow = titlesBelowNumbers(lines, headings);
  const openings: ChapterOpening[] = [];
  let chapter: BookHeading | undefined;
  let volume: BookHeading | undefined;
  let withoutText: BookHeading[] = [];
  for (const [at, heading] of headings.entries()) {
    const { title, format, isAbove } = heading;
    const present = isAbove ? volume : chapter;
    if (isAbove) volume = heading;
    const nextLine = headings[at + 1]?.lineIndex ?? lines.length;
    const hasTextBesideIt = (lines[heading.lineIndex]?.trimmed.length ?? 0) > HEADING_MAX_CHARS;
    if (!hasTextBesideIt && !hasText(lines, heading.lineIndex + 1, nextLine)) {
      withoutText.push(heading);
      continue;
    }
    const listed = withoutText.filter((other) => other.isAbove === isAbove && !isSame(other, heading));
    const endsContentsPage = listed.length >= MIN_LISTED_BEFORE_LAST && comesAgain(heading, at);
    // Printed books repeat it at the top of each page.
    const isRunningTitle = present !== undefined && isSame(present, heading) && (isAbove || hasOwnName(heading));
    if (!endsContentsPage && !isRunningTitle) {
      const first = withoutText.findLastIndex((other) => !other.isAbove && !isSame(other, heading)) + 1;
      const start = (withoutText[first] ?? heading).start;
      openings.push({ start, title: title ?? titleBelow.get(heading) ?? null, format });
      if (!isAbove) chapter = heading;
    }
    withoutText = [];
  }
  return openings;
}

/** With fewer, the chapters begin with short lines, and not with their titles. */
const TITLES_BELOW_MIN_SHARE = 0.9;
/** Where the lines are cut to one length, the first is as long as the second, and no title. */
const TITLE_MAX_SHARE_OF_LINE = 0.7;

/** Many books have "第一章" on one line and "风起" on the next. */
function titlesBelowNumbers(lines: readonly TextLine[], headings: readonly BookHeading[]): Map<BookHeading, string> {
  const numbers = headings.filter(({ title, level, isAbove }) => title === null && level !== "named" && !isAbove);
  const titles = new Map<BookHeading, string>();
  const lengthsBelow: number[] = [];
  for (const heading of numbers) {
    const [line, below] = nextLines(lines, heading.lineIndex);
    const title = stripAtx(line);
    if (!/[\p{L}\p{N}]/u.test(title) || readHeading(title) || !looksLikeTitle(title)) continue;
    titles.set(heading, title);
    lengthsBelow.push(below.length);
  }
  const lengths = [...titles.values()].map((title) => title.length);
  const areTitles =
    titles.size >= MIN_HEADINGS_OF_LEVEL &&
    titles.size >= numbers.length * TITLES_BELOW_MIN_SHARE &&
    median(lengths) <= median(lengthsBelow) * TITLE_MAX_SHARE_OF_LINE;
  return areTitles ? titles : new Map();
}

/** The next two that are not empty. */
function nextLines(lines: readonly TextLine[], lineIndex: number): [string, string] {
  const found: string[] = [];
  for (let index = lineIndex + 1; index < lines.length && found.length < 2; index++) {
    const { trimmed = "" } = lines[index] ?? {};
    if (trimmed) found.push(trimmed);
  }
  const [first = "", second = ""] = found;
  return [first, second];
}

function headingsOfBook(lines: readonly TextLine[]): BookHeading[] {
  const headingsReadBy = (read: typeof readHeading) =>
    lines.flatMap(({ index, start, trimmed }) => {
      const heading = read(trimmed);
      return heading ? [{ ...heading, lineIndex: index, start }] : [];
    });
  let found = headingsReadBy(readHeading);
  const withoutGap = headingsReadBy((line) => readHeading(line) ?? readHeadingWithoutGap(line));
  const [count, countWithoutGap] = [countChapterNumbers(found), countChapterNumbers(withoutGap)];
  // Also of a book without gaps some headings seem to have one: "第三章（上）".
  const isWithoutGap =
    count < MIN_HEADINGS_OF_LEVEL
      ? countWithoutGap >= MIN_HEADINGS_OF_LEVEL
      : countWithoutGap >= count + MIN_FURTHER_HEADINGS;
  if (isWithoutGap) found = withoutGap;
  found = withoutLoneNumbers(found);
  if (found.length === 0 || ["volume", "small"].includes(ruleOf(found).level)) {
    const others = found.filter(({ level }) => level !== "small");
    const counted = readCountedHeadings(lines, others);
    if (counted.length >= MIN_COUNTED_HEADINGS && counted.length > (found.length - others.length) / 2) {
      found = [...others, ...counted].sort((one, other) => one.start - other.start);
    }
  }
  const rule = ruleOf(found);
  let volumeName: string | null = null;
  return found.flatMap((heading) => {
    const place = placeUnder(rule, heading);
    if (!place) return [];
    const isAbove = place === "above";
    volumeName = heading.volume ?? (isAbove ? heading.text : volumeName);
    return [{ ...heading, isAbove, name: nameOf(heading), volumeName }];
  });
}

const countChapterNumbers = (headings: readonly HeadingLine[]): number =>
  new Set(headings.flatMap(({ level, volume, number }) => (level === "chapter" ? `${volume} ${number}` : []))).size;

function ruleOf(headings: readonly HeadingLine[]): ChapterRule {
  const countOf = (level: HeadingLevel) => headings.filter((heading) => heading.level === level).length;
  if (countOf("chapter") < MIN_HEADINGS_OF_LEVEL) {
    const marked = mostFrequentDepth(headings.filter(({ level }) => level === "marked"));
    if (marked.count >= MIN_HEADINGS_OF_LEVEL) return { level: "marked", depth: marked.depth };
  }
  const certain = countOf("chapter") >= MIN_HEADINGS_OF_LEVEL;
  const candidates: HeadingLevel[] = certain ? ["chapter"] : ["chapter", "volume", "small"];
  const level = candidates.reduce((best, other) => (countOf(other) > countOf(best) ? other : best));
  const own = headings.filter((heading) => heading.level === level);
  const { depth, count } = mostFrequentDepth(own);
  return { level, depth: count * 2 > own.length ? depth : null };
}

function mostFrequentDepth(headings: readonly HeadingLine[]): { depth: number | null; count: number } {
  const counts = new Map<number, number>();
  for (const { depth } of headings) if (depth !== null) counts.set(depth, (counts.get(depth) ?? 0) + 1);
  const [depth = null, count = 0] = [...counts].sort(([, a], [, b]) => b - a)[0] ?? [];
  return { depth, count };
}

function placeUnder(rule: ChapterRule, { level, depth }: HeadingLine): "above" | "chapter" | undefined {
  const isOwn = level === rule.level && (level !== "marked" || depth === rule.depth);
  if (isOwn || level === "named") return "chapter";
  if (rule.depth !== null && depth !== null) {
    if (depth > rule.depth) return undefined;
    return depth < rule.depth || level === "volume" ? "above" : "chapter";
  }
  return LEVELS_DOWNWARDS.indexOf(level) < LEVELS_DOWNWARDS.indexOf(rule.level) ? "above" : undefined;
}

const nameOf = ({ number, level, text, title }: HeadingLine): string =>
  number === null ? bareText(text) : `${level} ${number} ${bareText(title ?? "")}`;

/** A contents page also says on which page a chapter begins. */
function bareText(text: string): string {
  const end = text.slice(-PAGE_NUMBER_MAX_CHARS);
  return (text.slice(0, text.length - end.length) + end.replace(PAGE_NUMBER, "")).replace(/\s+/g, "");
}

function isSame(one: BookHeading, other: BookHeading): boolean {
  if (one.volumeName !== other.volumeName && one.volumeName !== null && other.volumeName !== null) return false;
  if (one.name === other.name) return true;
  const isSameNumber = one.number !== null && one.number === other.number && one.level === other.level;
  return isSameNumber && (one.title === null || other.title === null);
}

const hasOwnName = ({ number, title }: HeadingLine): boolean => number !== null || title !== null;

/** Whether a heading is found once more behind its place, in the same volume where both have one. */
function laterOccurrences(headings: readonly BookHeading[]): (heading: BookHeading, at: number) => boolean {
  const lastAt = new Map<string, number>();
  const keyOf = (name: string, volumeName: string | null) => JSON.stringify([name, volumeName]);
  for (const [at, { name, volumeName }] of headings.entries()) {
    lastAt.set(keyOf(name, volumeName), at);
    lastAt.set(name, at);
  }
  return ({ name, volumeName }, at) => {
    const keys = volumeName === null ? [name] : [keyOf(name, volumeName), keyOf(name, null)];
    return keys.some((key) => (lastAt.get(key) ?? 0) > at);
  };
}

function hasText(lines: readonly TextLine[], from: number, to: number): boolean {
  for (let index = from; index < to; index++) if (isTextLine(lines[index]?.trimmed ?? "")) return true;
  return false;
}

/** Whether a trimmed line is part of what a book tells. Headings of any kind are not, nor are contents pages and rules. */
export function isTextLine(line: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(line) || PAGE_NUMBER.test(line.slice(-PAGE_NUMBER_MAX_CHARS))) return false;
  const heading = line.length > HEADING_MAX_CHARS ? undefined : readHeading(line);
  return !heading || (heading.level === "small" && SENTENCE_END.test(line));
}
