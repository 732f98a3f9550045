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
  return [...entries].sort(compareEntries);
}

function compareEntries(one: ChapterOrderingEntry, other: ChapterOrderingEntry): number {
  const oneOrder = one.explicitOrder ?? Number.POSITIVE_INFINITY;
  const otherOrder = other.explicitOrder ?? Number.POSITIVE_INFINITY;
  if (oneOrder !== otherOrder) return oneOrder < otherOrder ? -1 : 1;
  byFileName ??= new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  return byFileName.compare(one.fileName, other.fileName);
}
