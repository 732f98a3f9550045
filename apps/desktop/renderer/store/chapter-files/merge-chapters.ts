import { sortChapterOrderingEntries } from "@tessary/shared-contracts";
import type { ChapterRecord, SectionRecord } from "./chapter-record";
import type { DiskChapter } from "./disk-chapters";

/**
 * The book's order. A file that cannot be read now does not tell its place, so it keeps the stored one: sorted by its
 * name, it would move other chapters to the plans of their neighbours.
 */
export function inReadingOrder(
  read: readonly DiskChapter[],
  unread: readonly DiskChapter[],
  storedChapters: readonly ChapterRecord[],
): DiskChapter[] {
  const storedPlaces = new Map(storedChapters.map(({ id, sortOrder }) => [id, sortOrder]));
  const placeOf = ({ id }: DiskChapter) => storedPlaces.get(id) ?? Number.NaN;
  const placed = unread.filter((chapter) => placeOf(chapter) >= 0).sort((a, b) => placeOf(a) - placeOf(b));
  const ordered = sortChapterOrderingEntries([...read, ...unread.filter((chapter) => !placed.includes(chapter))]);
  for (const chapter of placed) ordered.splice(placeOf(chapter), 0, chapter);
  return ordered;
}

/** Files decide which chapters there are and in which order; the document adds what the author and agents noted. */
export function mergeDiskAndStoredChapters(
  diskChapters: readonly DiskChapter[],
  existingChapters: readonly ChapterRecord[],
): ChapterRecord[] {
  const storedById = new Map(existingChapters.map((chapter) => [chapter.id, chapter]));
  return diskChapters.map((chapter, sortOrder) => {
    const stored = storedById.get(chapter.id);
    return {
      id: chapter.id,
      title: stored?.title || chapter.title,
      sortOrder,
      status: normalizeStatus(stored?.status),
      summary: stored?.summary,
      summarySource: stored?.summarySource,
      sections: [mergeSection(chapter, stored?.sections[0])],
    };
  });
}

export function mergeSection(chapter: DiskChapter, stored?: SectionRecord): SectionRecord {
  return {
    id: stored?.id || `${chapter.id}_main`,
    title: stored?.title,
    sortOrder: stored?.sortOrder ?? 0,
    contentFile: chapter.contentFile,
    wordCount: chapter.wordCount ?? stored?.wordCount,
  };
}

export const normalizeStatus = (status?: ChapterRecord["status"]): ChapterRecord["status"] => status ?? "draft";
