import { z } from "zod";
import { countFromZero, nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import { storyDecisionSchema } from "../story-ledgers/story-decisions";

/** A Markdown file that holds text of a chapter. */
export const sectionSchema = z.object({
  id: nonEmptyText,
  title: z.string().optional(),
  sort_order: z.number().int(),
  /** Relative to the project folder. Whoever reads the file refuses a path that leads out of it. */
  content_file: nonEmptyText,
  word_count: countFromZero.optional(),
});
export type Section = z.infer<typeof sectionSchema>;

export const chapterStatusSchema = z.enum(["draft", "generating", "revised", "final"]);
export type ChapterStatus = z.infer<typeof chapterStatusSchema>;

export const chapterSchema = z.object({
  id: nonEmptyText,
  title: nonEmptyText,
  /** The place in the book. */
  sort_order: z.number().int(),
  summary: z.string().optional(),
  summary_source: z.enum(["ai", "user"]).optional(),
  status: chapterStatusSchema.optional(),
  word_count: countFromZero.optional(),
  /** The run that last produced the text, and when. */
  last_run_id: z.string().optional(),
  generated_at: utcDateTime.optional(),
  /** The first section holds the prose that is written and read for the author. */
  sections: z.array(sectionSchema).default([]),
});
export type Chapter = z.infer<typeof chapterSchema>;

export const novelSchema = z.object({
  chapters: z.array(chapterSchema),
  /** What was noted of chapters whose files are gone: they may only be away, as while a folder is synchronised. */
  former_chapters: z.array(chapterSchema).optional(),
  /** Which chapter tells which episode of the outline, by the episode's id. Ask `chaptersByEpisode`. */
  episode_chapters: z.record(nonEmptyText, nonEmptyText).optional(),
  story_decisions: z.array(storyDecisionSchema).optional(),
});
export type Novel = z.infer<typeof novelSchema>;
