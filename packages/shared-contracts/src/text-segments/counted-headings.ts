import { HANZI_NUMERAL_CLASS, parseChapterHeadingNumber } from "./heading-number";
import { type HeadingLine, looksLikeTitle, readHeading } from "./heading-patterns";
import { stripAtx, type TextLine } from "./text-lines";

export interface PlacedHeading extends HeadingLine {
  lineIndex: number;
  start: number;
}

/** An author may have overlooked a number. */
const MAX_STEP = 2;
const COUNTED_MAX_CHARS = 50;
/** "1 风起", "1、风起" and "1"; "001风起"; "一百零三、归途" and "一百零三". */
const NOTATIONS = [
  /^([0-9]{1,4})(?:$|[ \t\u3000]+|[、．.:：])(.*)$/,
  /^([0-9]{3,4})(?![0-9年月日])(.*)$/,
  new RegExp(`^([${HANZI_NUMERAL_CLASS}]{1,8})(?:$|[、．.:：])(.*)$`),
];

/** The lines that count on from one to the next through the whole book, and begin anew only in a new volume. */
export function readCountedHeadings(
  lines: readonly TextLine[],
  volumes: readonly Pick<PlacedHeading, "lineIndex">[],
): PlacedHeading[] {
  const volumeLines = new Set(volumes.map(({ lineIndex }) => lineIndex));
  const short = lines.filter(({ trimmed }) => trimmed !== "" && trimmed.length <= COUNTED_MAX_CHARS);
  const countedIn = (among: readonly TextLine[], notation: RegExp): PlacedHeading[] => {
    let last = 0;
    return among.flatMap(({ index, start, trimmed }): PlacedHeading | [] => {
      if (volumeLines.has(index)) last = 0;
      const text = stripAtx(trimmed);
      const [, written = "", behind = ""] = notation.exec(text) ?? [];
      const number = parseChapterHeadingNumber(written);
      const title = behind.trim() || null;
      if (number === null || number <= last || number > last + MAX_STEP) return [];
      if (title && !looksLikeTitle(title.replace(/[）)]$/, ""))) return [];
      last = number;
      const depth = text === trimmed ? null : trimmed.search(/[^#]/);
      const format = readHeading(text)?.format ?? "001 标题";
      const place = { lineIndex: index, start };
      return { ...place, level: "small", format, text, depth, volume: null, volumeTitle: null, number, title };
    });
  };
  const isBelow = (heading: PlacedHeading | undefined, above: PlacedHeading | undefined) =>
    heading && above && lines.slice(above.lineIndex + 1, heading.lineIndex).every(({ trimmed }) => trimmed === "");
  const rows = NOTATIONS.map((notation) => {
    const row = countedIn(short, notation);
    // Behind a contents page they begin anew.
    const end = row.findLastIndex((heading, at) => isBelow(heading, row[at - 1]) && isBelow(row[at - 1], row[at - 2]));
    const lastListed = row[end]?.lineIndex;
    if (lastListed === undefined) return row;
    const listed = row.slice(0, end + 1);
    const anew = countedIn(
      short.filter(({ index }) => index > lastListed),
      notation,
    );
    return listed.length + anew.length > row.length ? [...listed, ...anew] : row;
  });
  return rows.reduce((longest, row) => (row.length > longest.length ? row : longest));
}

/**
 * Of headings that are chapters only in some books, those with a neighbour: a lone "三" or "一、二、三！" is a line of prose. What
 * Markdown marks is a heading in any case, such as the years of a memoir.
 */
export function withoutLoneNumbers(headings: readonly PlacedHeading[]): PlacedHeading[] {
  const lone = new Set<PlacedHeading>();
  /** By format, the headings with the number that came last. */
  const latest = new Map<string, PlacedHeading[]>();
  for (const heading of headings) {
    const { level, format, number, depth } = heading;
    if (level !== "small" || number === null || depth !== null) continue;
    const former = latest.get(format) ?? [];
    const step = number - (former[0]?.number ?? 0);
    if (former.length > 0 && step >= 1 && step <= MAX_STEP) for (const neighbour of former) lone.delete(neighbour);
    else if (step !== 0 || lone.has(former[0] ?? heading)) lone.add(heading);
    latest.set(format, step === 0 ? [...former, heading] : [heading]);
  }
  return headings.filter((heading) => !lone.has(heading));
}
