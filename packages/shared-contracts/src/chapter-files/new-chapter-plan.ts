import { wouldChapterLandAtOrder } from "./chapter-order";
import { CONTROL_CHARS, ILLEGAL_DISK_CHARS, sanitizeDiskName } from "./disk-names";
import { countChaptersAtSortOrder, type PlannedEpisode, type RegisteredChapter } from "./episode-chapters";

const STEM_SEGMENT_MAX_LENGTH = 40;

/** A chapter file that is to be created for an episode without a chapter. */
export interface NewChapterPlan {
  /** The file name without ".md", which is also the chapter's id. */
  stem: string;
  /** Counted from 0, unlike the number in the stem. */
  episodeIndex: number;
  title: string;
}

export interface NewChapterRequest {
  episodeId: string;
  episodeOutlines?: readonly PlannedEpisode[];
  novelChapters?: readonly RegisteredChapter[];
  /** The chapter that the caller asked for: it is theirs to create. */
  directChapterId?: string;
  title?: string;
}

/** Nothing where a new file would not take the episode's place in the book, or would take another chapter's name. */
export function planAutoCreateChapter(request: NewChapterRequest): NewChapterPlan | undefined {
  const { episodeId, episodeOutlines, novelChapters = [], directChapterId, title = "" } = request;
  const episode = episodeOutlines?.find(({ id }) => id === episodeId);
  if (directChapterId || !episode || countChaptersAtSortOrder(novelChapters, episode.index) > 0) return undefined;

  const number = `第${String(episode.index + 1).padStart(2, "0")}章`;
  const segment = sanitizeChapterStemSegment(title);
  const stem = segment ? `${number}-${segment}` : number;
  // A chapter that was moved keeps its file name: the new file would take the place of its text.
  if (novelChapters.some(({ id }) => id === stem)) return undefined;

  const files = novelChapters.map(({ id, sort_order }) => ({
    fileName: `${id}.md`,
    explicitOrder: sort_order ?? null,
  }));
  const newFile = { fileName: `${stem}.md`, explicitOrder: episode.index };
  if (!wouldChapterLandAtOrder(files, newFile, episode.index)) return undefined;
  return { stem, episodeIndex: episode.index, title: segment || number };
}

/** The title as it can stand in the name of a chapter file; empty when nothing of it can. */
export function sanitizeChapterStemSegment(title: string): string {
  const legal = title.split(ILLEGAL_DISK_CHARS).join("").split(CONTROL_CHARS).join("");
  return sanitizeDiskName(legal.replace(/\s+/g, " ").trim(), { maxLength: STEM_SEGMENT_MAX_LENGTH });
}

/** The `order` in the front matter is what gives the file its place in the chapter list. */
export function autoCreatedChapterFileContent(plan: NewChapterPlan, body = ""): string {
  const header = `---\norder: ${plan.episodeIndex}\n---\n\n# ${plan.title}\n`;
  return body ? `${header}\n${body}` : header;
}
