/*
 * Finds chapter references in a report, compares them with the book's real headings and appends
 * remarks on the wrong ones. One regular expression yields number, range end and title;
 * `mismatchesOf` judges each match, and `checkChapterReferences` merges repeats, writes the
 * section and collects the chapters to link to. A title that belongs to one chapter alone
 * outweighs the number beside it. A report without mismatches, or a book without chapter numbers,
 * comes back unchanged.
 */
import {
  type ChapterHeading,
  type DeconSpan,
  HANZI_NUMERAL_CLASS,
  type MaterialChapterSpan,
  parseChapterHeadingNumber,
  readHeading,
} from "@tessary/shared-contracts";

/**
 * Holds a capturing group and is used twice below, so its groups and those of the titles must keep
 * the order in which `mismatchesOf` takes them apart.
 */
const NUMBER = `([0-9０-９]+|[${HANZI_NUMERAL_CLASS}]{1,8})`;
const TO = "[-–—~－至到]";
/**
 * Covers "3-5", "3章到第5" and "2至第7"; the closing 章 is left to the main pattern.
 */
const RANGE_END = `(?:\\s*(?:章\\s*)?${TO}\\s*(?:第\\s*)?${NUMBER})?`;
const QUOTED_TITLE = "[《「『“]([^《」『”]{1,50}?)[》」』”]";
/**
 * May also catch ordinary words: 第3章的开头 gives 的开头. That does no harm, as words that are no known
 * title leave just the number to be checked.
 */
const PLAIN_TITLE = "([^\\s，。；：、！？…—·（）()《》〈〉「」『』【】[\\]\"“”‘'#*|/\\\\-]{1,30})";

/**
 * "第3章", "第3-5章", "第3章《风起》", "第3章 风起": the number, the end of a range, the title in quotes or without. What stands
 * on the next line is no title.
 */
const DECON_CHAPTER_REF_RE = new RegExp(
  `[【[]?第\\s*${NUMBER}${RANGE_END}\\s*章(?:[^\\S\\n]*(?:${QUOTED_TITLE}|${PLAIN_TITLE}))?`,
  "g",
);

type Chapter = Pick<MaterialChapterSpan, "index" | "title" | "charStart" | "charEnd" | "paraStart" | "paraEnd">;
type Headings = ReadonlyMap<number, ChapterHeading>;

export interface ChapterReferenceMismatch {
  /** The book has no chapter of the number, or the title that stands beside it belongs to another chapter. */
  kind: "title-mismatch" | "number-missing";
  refText: string;
  refNumber: number;
  refTitle: string | undefined;
  /** The one that bears the title. */
  actualChapter?: Chapter;
  actualLabel?: string;
}

export interface CheckedReport {
  contentMd: string;
  /** The chapters that were meant. */
  anchors: DeconSpan[];
  mismatches: ChapterReferenceMismatch[];
}

/** Adds to a report which of its chapter numbers are wrong. Its own words stay as they are. */
export function checkChapterReferences(
  contentMd: string,
  chapters: readonly Chapter[],
  headings: Headings,
): CheckedReport {
  const unchanged: CheckedReport = { contentMd, anchors: [], mismatches: [] };
  const numbers = new Set(chapters.flatMap(({ index }) => headings.get(index)?.number ?? []));
  // With no numbers to compare, each reference would look missing.
  if (numbers.size === 0) return unchanged;

  const known = { numbers, titles: uniqueTitles(chapters, headings), headings };
  const mismatches = new Map<string, ChapterReferenceMismatch>();
  // `matchAll` needs the "g" flag and works on a copy of the expression, so no position is carried
  // over between reports.
  for (const reference of contentMd.matchAll(DECON_CHAPTER_REF_RE)) {
    for (const mismatch of mismatchesOf(reference, known)) {
      const { kind, refNumber, refTitle, actualChapter } = mismatch;
      // Leaves out the text, so 第130章 and 第一百三十章 share one remark, worded like the first.
      const key = JSON.stringify([kind, refNumber, refTitle, actualChapter?.index]);
      if (!mismatches.has(key)) mismatches.set(key, mismatch);
    }
  }
  if (mismatches.size === 0) return unchanged;

  const found = [...mismatches.values()];
  // The same chapter object is kept once, however many mismatches point to it.
  const meant = new Set(found.flatMap(({ actualChapter }) => actualChapter ?? []));
  const section = ["【章引用校验】（自动核对材料章标——只标注，不改写正文）", ...found.map(remarkOn(numbers))];
  return {
    contentMd: `${contentMd}\n\n---\n\n${section.join("\n")}`,
    anchors: [...meant].map(({ index, charStart, charEnd, paraStart, paraEnd }) => ({
      chapterIndex: index,
      charStart,
      charEnd,
      paraStart,
      paraEnd,
    })),
    mismatches: found,
  };
}

interface KnownChapters {
  numbers: ReadonlySet<number>;
  titles: ReadonlyMap<string, Chapter>;
  headings: Headings;
}

function mismatchesOf(
  [text, startText = "", endText, quotedTitle, plainTitle]: RegExpExecArray,
  { numbers, titles, headings }: KnownChapters,
): ChapterReferenceMismatch[] {
  const start = parseChapterHeadingNumber(startText);
  if (start === null) return [];
  const refText = text.trim();
  const refTitle = (quotedTitle ?? plainTitle)?.trim() || undefined;

  // Undefined for a title that several chapters share, which leaves the numbers to decide.
  const actualChapter = refTitle === undefined ? undefined : titles.get(refTitle);
  const heading = actualChapter && headings.get(actualChapter.index);
  // Comes before the number check, so a title found elsewhere gives this one remark even if the
  // number is missing too. A heading without a number cannot contradict.
  if (heading && heading.number !== null && heading.number !== start) {
    return [{ kind: "title-mismatch", refText, refNumber: start, refTitle, actualChapter, actualLabel: heading.label }];
  }
  // Both ends are looked up, not the chapters between. With chapters 1 to 7, 第5-12章 is remarked on
  // for 12.
  const end = endText === undefined ? null : parseChapterHeadingNumber(endText);
  return [start, ...(end === null ? [] : [end])]
    .filter((number) => !numbers.has(number))
    .map((refNumber) => ({ kind: "number-missing", refText, refNumber, refTitle }));
}

function remarkOn(numbers: ReadonlySet<number>): (mismatch: ChapterReferenceMismatch) => string {
  // Sorted as numbers, since the default order would put 10 before 2. The set is not empty here,
  // as a book without numbers has already been returned.
  const known = [...numbers].sort((a, b) => a - b);
  const range = `${known[0]}-${known.at(-1)}`;
  return ({ kind, refText, actualLabel }) =>
    kind === "title-mismatch"
      ? `- 引用「${refText}」与材料章标不符：该标题的实际章标是「${actualLabel}」。`
      : `- 引用「${refText}」在材料章标中不存在（材料「第N章」族章号 ${range}）。`;
}

/** Titles that belong to one chapter alone. */
function uniqueTitles(chapters: readonly Chapter[], headings: Headings): Map<string, Chapter> {
  const titles = new Map<string, Chapter>();
  // Remembers removed titles. Otherwise a third chapter with the same title would be entered as if
  // it were the only one.
  const ambiguous = new Set<string>();
  for (const chapter of chapters) {
    const inHeading = readHeading(headings.get(chapter.index)?.headingLine ?? "")?.title;
    // The stored title and the one in the heading line may differ, and either may be quoted. Where
    // they agree, the second finds the same chapter and is no clash.
    for (const title of [chapter.title, inHeading]) {
      if (!title || ambiguous.has(title)) continue;
      const other = titles.get(title);
      if (other && other !== chapter) {
        titles.delete(title);
        ambiguous.add(title);
      } else {
        titles.set(title, chapter);
      }
    }
  }
  return titles;
}
