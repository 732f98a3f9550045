/** A chapter file as far as its place in the book depends on it. */
export interface ChapterOrderingEntry {
  fileName: string;
  /** The `order` of the file's front matter; null when the file has none. */
  explicitOrder: number | null;
}

/** "第2章" stands before "第10章"; case and accents do not matter. */
const byFileName = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });

/** The order of the book: files with an explicit order first, then the others by name. */
export function sortChapterOrderingEntries<Entry extends ChapterOrderingEntry>(entries: readonly Entry[]): Entry[] {
  return [...entries].sort(compareEntries);
}

/** The position that `newEntry` takes among the others; behind those that compare equal. */
export function landingIndexOfChapter(
  existingEntries: readonly ChapterOrderingEntry[],
  newEntry: ChapterOrderingEntry,
): number {
  return existingEntries.filter((entry) => entry !== newEntry && compareEntries(entry, newEntry) <= 0).length;
}

export function wouldChapterLandAtOrder(
  existingEntries: readonly ChapterOrderingEntry[],
  newEntry: ChapterOrderingEntry,
  targetIndex: number,
): boolean {
  return landingIndexOfChapter(existingEntries, newEntry) === targetIndex;
}

function compareEntries(one: ChapterOrderingEntry, other: ChapterOrderingEntry): number {
  const oneOrder = one.explicitOrder ?? Number.POSITIVE_INFINITY;
  const otherOrder = other.explicitOrder ?? Number.POSITIVE_INFINITY;
  if (oneOrder !== otherOrder) return oneOrder < otherOrder ? -1 : 1;
  return byFileName.compare(one.fileName, other.fileName);
}
