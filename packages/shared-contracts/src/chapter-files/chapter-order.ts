import { HANZI_NUMERAL_CLASS, parseChapterHeadingNumber } from "../text-segments/heading-number";
import { numberInName } from "./episode-chapters";

/** A chapter file as far as its place in the book depends on it. */
export interface ChapterOrderingEntry {
  fileName: string;
  /** The `order` of the file's front matter; null when the file has none. */
  explicitOrder: number | null;
}

/** "第2章" stands before "第10章"; case and accents do not matter. Made when it is needed: it would hold up a page's start. */
let byFileName: Intl.Collator | undefined;

/** The order of the book: files with an explicit order first, then the others by name. */
export function sortChapterOrderingEntries<Entry extends ChapterOrderingEntry>(entries: readonly Entry[]): Entry[] {
  return entries
    .map((entry) => ({ entry, order: entry.explicitOrder ?? Number.POSITIVE_INFINITY, name: sortedName(entry) }))
    .sort((one, other) => (one.order === other.order ? compareNames(one.name, other.name) : one.order - other.order))
    .map(({ entry }) => entry);
}

/**
 * The same, but a file without an order stands where its number tells: the author never sees the front matter, and has named
 * a chapter "第12章" to have it there. By their names alone, "第二章" would stand before "第一章".
 */
export function sortNumberedChapters<Entry extends ChapterOrderingEntry>(entries: readonly Entry[]): Entry[] {
  const sorted = sortChapterOrderingEntries(entries);
  const firstWithout = sorted.findIndex(({ explicitOrder }) => explicitOrder === null);
  if (firstWithout === -1) return sorted;
  const numbered = sorted.map((entry) => ({ entry, number: numberOf(entry) }));
  const book = numbered.slice(0, firstWithout);
  for (const chapter of numbered.slice(firstWithout)) {
    if (chapter.number === null) {
      book.push(chapter);
      continue;
    }
    const former = book.findLastIndex((other) => isNumberedBefore(other, chapter));
    const place = former === -1 ? book.findIndex((other) => isNumberedBefore(chapter, other)) : former + 1;
    book.splice(place === -1 ? book.length : place, 0, chapter);
  }
  return book.map(({ entry }) => entry);
}

interface NumberedEntry {
  entry: ChapterOrderingEntry;
  number: number | null;
}

const INTERLUDE = /^(?:第|ch(?:apter)?[-_. ]*)?\s*([0-9]{1,4})\.([0-9]{1,2})(?![0-9]|\.[0-9])/i;

/** "第12.5章" is an interlude behind chapter 12, and "12.10" the tenth there. */
function numberOf({ fileName }: ChapterOrderingEntry): number | null {
  const [, chapter, interlude] = INTERLUDE.exec(fileName) ?? [];
  return interlude ? Number(chapter) + Number(interlude) / 100 : numberInName(fileName);
}

function isNumberedBefore(one: NumberedEntry, other: NumberedEntry): boolean {
  if (one.number === null || other.number === null) return false;
  return (
    one.number < other.number ||
    (one.number === other.number && compareNames(sortedName(one.entry), sortedName(other.entry)) < 0)
  );
}

/** What a name counts by: "第二卷 第十章", "卷二" or "十、归途". */
const HANZI_COUNT = new RegExp(
  `(?<=^|第\\s*|[卷部册集篇辑])[${HANZI_NUMERAL_CLASS}]{1,8}(?=\\s*[卷部章回节集话幕场篇辑册]|[、．.\\s_-])`,
  "g",
);
const BEFORE_THE_FIRST =
  /^(?:楔子|引子|序(?:章|言|幕|[\s._-])|前言|引言|开篇|卷首|prologue|preface|foreword|introduction)/i;
const BEHIND_THE_LAST = /^(?:尾声|终章|最终章|后记|番外|外传|附录|完本|完结|epilogue|afterword|appendix)/i;

interface SortedName {
  name: string;
  /** Where a book has it, whatever letter it begins with. */
  part: number;
}

/** With figures, since Chinese numerals are sorted like any other characters. */
function sortedName({ fileName }: ChapterOrderingEntry): SortedName {
  const part = BEFORE_THE_FIRST.test(fileName) ? -1 : BEHIND_THE_LAST.test(fileName) ? 1 : 0;
  return { name: fileName.replace(HANZI_COUNT, (count) => String(parseChapterHeadingNumber(count) ?? count)), part };
}

function compareNames(one: SortedName, other: SortedName): number {
  byFileName ??= new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return one.part - other.part || byFileName.compare(one.name, other.name);
}
