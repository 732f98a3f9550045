import { type DiskChapter, type PlacedChapter, saysTheSame, sortNumberedChapters } from "@tessary/shared-contracts";
import type { ChapterRecord, SectionRecord } from "./chapter-record";

export interface NamedChapter extends DiskChapter {
  /** The title before the file last got another one in this window's time. */
  formerTitle?: string;
}

/**
 * The order of the folder. A file that cannot be read now does not tell its place, so it keeps the stored one: sorted by
 * its name, it would move behind another chapter.
 */
export function inFolderOrder(
  chapters: readonly NamedChapter[],
  storedChapters: readonly ChapterRecord[],
): NamedChapter[] {
  const storedPlaces = new Map(storedChapters.map(({ id }, place) => [id, place]));
  const placeOf = ({ id }: NamedChapter) => storedPlaces.get(id) ?? Number.NaN;
  const keepsPlace = (chapter: NamedChapter) => chapter.isUnread === true && placeOf(chapter) >= 0;
  const placed = chapters.filter(keepsPlace).sort((a, b) => placeOf(a) - placeOf(b));
  const ordered = sortNumberedChapters(chapters.filter((chapter) => !keepsPlace(chapter)));
  for (const chapter of placed) ordered.splice(placeOf(chapter), 0, chapter);
  return ordered;
}

/** Files decide which chapters there are, the outline in which order; the document adds what has been noted of them. */
export function mergeDiskAndStoredChapters(
  placedChapters: readonly PlacedChapter<NamedChapter>[],
  existingChapters: readonly ChapterRecord[],
): ChapterRecord[] {
  const storedById = new Map(existingChapters.map((chapter) => [chapter.id, chapter]));
  return placedChapters.map(({ chapter, episodeId, place: sortOrder }) => {
    const stored = storedById.get(chapter.id);
    const merged: ChapterRecord = {
      id: chapter.id,
      title: titleOf(chapter, stored),
      sortOrder,
      episodeId,
      status: normalizeStatus(stored?.status),
      summary: stored?.summary,
      summarySource: stored?.summarySource,
      sections: [mergeSection(chapter, stored?.sections[0])],
    };
    // Whoever compares thousands of chapters sees at once that these are the same.
    return stored && saysTheSame(stored, merged) ? stored : merged;
  });
}

/** The document's title need not stand above the text. One that came from there follows the author's new heading. */
function titleOf({ id, title, formerTitle }: NamedChapter, stored?: ChapterRecord): string {
  const isFromFile = stored?.title === id || stored?.title === formerTitle;
  return stored?.title && (!isFromFile || title === id) ? stored.title : title;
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
