import type { ChapterSpan } from "./chapter-split";
import { type HeadingLine, readHeading, readHeadingWithoutGap } from "./heading-patterns";
import { stripAtx } from "./text-lines";

// Chapters of a material are counted by position, but people and models speak of them by the numbers in their headings.

export interface ChapterHeading {
  chapterIndex: number;
  headingLine: string | null;
  title: string | null;
  label: string;
  /** Tells the chapter from all others: "第 3 章", or "第二卷 第 3 章" where the numbers begin anew in each volume. */
  shortLabel: string;
  /** As the heading line gives it, whatever the chapter's position is. */
  number: number | null;
  /** "第二卷", on every chapter until a heading names the next one. */
  volume: string | null;
  volumeTitle: string | null;
}

const HEADING_LINE_MAX_CHARS = 40;
/** A title of one character stands in any line by chance. */
const HEADING_TITLE_BELT_MIN_CHARS = 2;
/** Behind a volume, if any. */
const NUMBERED_LABEL = /^(.*)第 ([0-9]+) 章$/;

/** By chapter index. The offsets of the chapters are those of `derived`. */
export function buildChapterHeadings(derived: string, chapters: readonly ChapterSpan[]): Map<number, ChapterHeading> {
  let volume: VolumeName = { volume: null, volumeTitle: null };
  const named = chapters.map((chapter) => {
    const title = chapter.title?.trim() || null;
    const opening = readOpening(derived, chapter, title);
    if (opening.volume) volume = opening.volume;
    const { headingLine, number } = opening;
    const name = headingLine ?? (title ? `《${title}》` : labelOfUntitled(chapter.index, chapters.length));
    const numbered = number === null ? null : `第 ${number} 章`;
    return { chapterIndex: chapter.index, headingLine, title, number, ...volume, name, numbered };
  });

  const names = repeatedOf(named.map(({ name }) => name));
  const numbers = repeatedOf(named.map(({ numbered }) => numbered));
  const inVolumes = repeatedOf(named.map(({ numbered, volume }) => `${volume} ${numbered}`));
  return new Map(
    named.map(({ name, numbered, ...heading }) => {
      const { volume, headingLine } = heading;
      const needsVolume = volume !== null && names.has(name) && headingLine?.includes(volume) === false;
      const label = needsVolume ? `${volume} ${name}` : name;
      const numberedInVolume =
        volume === null || inVolumes.has(`${volume} ${numbered}`) ? label : `${volume} ${numbered}`;
      const shortLabel = numbered === null ? label : numbers.has(numbered) ? numberedInVolume : numbered;
      return [heading.chapterIndex, { ...heading, label, shortLabel }];
    }),
  );
}

function repeatedOf<Value>(values: readonly Value[]): Set<Value> {
  const seen = new Set<Value>();
  return new Set(values.filter((value) => seen.has(value) || !seen.add(value)));
}

type VolumeName = Pick<HeadingLine, "volume" | "volumeTitle">;

interface Opening {
  headingLine: string | null;
  number: number | null;
  /** Missing where the chapter does not name one. */
  volume?: VolumeName;
}

function readOpening(derived: string, chapter: ChapterSpan, title: string | null): Opening {
  const { firstLine, headings } = openingLines(derived, chapter, title ?? "");
  const own = ownHeading(headings, title);
  const line = own?.text ?? (headings.length === 0 ? firstLine : "");
  const hasTitle = title !== null && title.length >= HEADING_TITLE_BELT_MIN_CHARS && line.includes(title);
  if (line !== "" && line.length <= HEADING_LINE_MAX_CHARS && (own || hasTitle)) {
    const volume = own && volumeOf(own, headings);
    return { headingLine: line, number: own?.number ?? null, ...(volume && { volume }) };
  }
  const heading = title === null ? undefined : readHeading(title);
  return { headingLine: heading ? title : null, number: heading?.number ?? null };
}

/** The headings with which a chapter begins: those of its volume, its own, and perhaps that of its first section. */
function openingLines(
  derived: string,
  { charStart, charEnd }: ChapterSpan,
  title: string,
): { firstLine: string; headings: HeadingLine[] } {
  const headings: HeadingLine[] = [];
  let firstLine = "";
  for (let start = charStart; start < charEnd; ) {
    const lineFeed = derived.indexOf("\n", start);
    const end = lineFeed === -1 ? charEnd : Math.min(lineFeed, charEnd);
    const line = derived.slice(start, end).trim();
    start = end + 1;
    if (line === "") continue;
    firstLine ||= stripAtx(line);
    const heading = readHeading(line) ?? (line.endsWith(title) ? readHeadingWithoutGap(line) : undefined);
    if (!heading) break;
    headings.push(heading);
  }
  return { firstLine, headings };
}

function ownHeading(headings: readonly HeadingLine[], title: string | null): HeadingLine | undefined {
  const isNamed = (heading: HeadingLine) => heading.title === title || heading.text === title;
  const inVolume = headings.filter(({ level }) => level !== "volume");
  const named = inVolume.find(isNamed);
  // Its title may stand below its number.
  const above = named?.number === null ? inVolume[inVolume.indexOf(named) - 1] : undefined;
  const own = (above?.title === null ? above : named) ?? headings.find(isNamed) ?? inVolume[0] ?? headings.at(-1);
  const others = headings.filter(({ level, text }) => level === own?.level && text !== own.text);
  return others.length > 1 ? undefined : own; // A contents page has no heading of its own.
}

function volumeOf(own: HeadingLine, headings: readonly HeadingLine[]): VolumeName | undefined {
  const before = headings.slice(0, headings.indexOf(own) + 1).reverse();
  const named = before.find(({ volume }) => volume !== null);
  if (named) return { volume: named.volume, volumeTitle: named.volumeTitle };
  const above = before.find(({ level, depth }) => level === "marked" && (depth ?? 0) < (own.depth ?? 0));
  return above && { volume: above.text, volumeTitle: null };
}

const labelOfUntitled = (index: number, chapterCount: number): string =>
  index === 0 && chapterCount > 1 ? "简介（卷首）" : "正文（无章标）";

export const chapterShortLabel = (heading: ChapterHeading | undefined, chapterIndex: number): string =>
  heading?.shortLabel ?? `材料章 ${chapterIndex}`;

export const chapterFullLabel = (heading: ChapterHeading | undefined, chapterIndex: number): string =>
  heading?.label ?? `材料章 ${chapterIndex}`;

/** "第 1、3 章" where all are numbered, in one volume if they name any. */
export function joinChapterShortLabels(labels: readonly string[]): string {
  const numbered = labels.map((label) => NUMBERED_LABEL.exec(label));
  const [volume] = new Set(numbered.map((match) => match?.[1]));
  const isOneVolume = volume !== undefined && numbered.every((match) => match?.[1] === volume);
  return isOneVolume ? `${volume}第 ${numbered.map((match) => match?.[2]).join("、")} 章` : labels.join("、");
}

export function chapterRangeLabel(
  headings: ReadonlyMap<number, ChapterHeading>,
  fromIndex: number,
  toIndex: number,
): string {
  const [from, to] = [headings.get(fromIndex), headings.get(toIndex)];
  const [, volume, first] = NUMBERED_LABEL.exec(from?.shortLabel ?? "") ?? [];
  const [, lastVolume, last] = NUMBERED_LABEL.exec(to?.shortLabel ?? "") ?? [];
  if (first !== undefined && volume === lastVolume) {
    if (first === last) return `${volume}第 ${first} 章`;
    if (Number(last) - Number(first) === toIndex - fromIndex) return `${volume}第 ${first}-${last} 章`;
  }
  return `从${chapterFullLabel(from, fromIndex)}到${chapterFullLabel(to, toIndex)}`;
}
