import type { ChapterOrderingEntry } from "./chapter-order";

/** What a chapter's file says of it. */
export interface DiskChapter extends ChapterOrderingEntry {
  /** The file's name without its ending. */
  id: string;
  /** Inside the project folder. */
  contentFile: string;
  /** The heading, or the file's name. */
  title: string;
  /** Characters without white space; absent for a file without content. */
  wordCount?: number;
  /** The file cannot be read now, and says no more than its name. */
  isUnread?: true;
}
