import type { Chapter } from "@tessary/shared-contracts";

/** A written chapter as the window keeps it. The project document has the same entries under its own names. */
export interface ChapterRecord {
  id: string;
  title: string;
  /** Its place in the book, from 0. */
  sortOrder: number;
  /** The episode that it tells, if any. */
  episodeId?: string;
  status: NonNullable<Chapter["status"]>;
  summary?: string;
  summarySource?: "ai" | "user";
  sections: SectionRecord[];
}

export interface SectionRecord {
  id: string;
  title?: string;
  sortOrder: number;
  /** Path of the section's file inside the project folder. */
  contentFile: string;
  wordCount?: number;
}
