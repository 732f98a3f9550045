import { z } from "zod";
import type { ChainEvent } from "../agent/stream-events";
import { nonEmptyText, utcDateTime } from "../record-rules/field-rules";
import type { ResumedChapterRun } from "./run-answers";

/** A text that waits for the author, from the moment a run shows it until it stands in the manuscript or is refused. */
export const waitingChapterSchema = z.object({
  /** The conversation that it comes from, which may be gone. */
  sessionId: nonEmptyText,
  createdAt: utcDateTime,
  /** The story's ledgers have read this text. */
  isReadBack: z.boolean().optional(),
  /** The author has changed words of it. */
  isCorrected: z.boolean().optional(),
  /** The data of its "chapter_candidate" patch. What else stands in it is checked when the chapter is accepted. */
  data: z.looseObject({
    /** While there is no chapter, the episode's id. */
    chapterId: nonEmptyText,
    /** Absent only in records of older versions. */
    episodeId: nonEmptyText.optional(),
    candidate: z.looseObject({ content: nonEmptyText }),
  }),
});
export type WaitingChapter = z.infer<typeof waitingChapterSchema>;

/** The draft of a run that waits for the author's decision, as they have corrected it so far. */
export const reviewedDraftSchema = z.object({
  sessionId: nonEmptyText,
  /** The run that has written it. Absent in reviews of older versions. */
  chainId: z.string().optional(),
  text: nonEmptyText,
});
export type ReviewedDraft = z.infer<typeof reviewedDraftSchema>;

/** A chapter run that has not come to its end. */
export interface BrokenOffRun {
  sessionId: string;
  /** All that its window has heard of it. */
  told: ChainEvent[];
  /** Where it waits for the author. */
  pause?: ResumedChapterRun;
  /** The chapter that it writes, if there is one yet. */
  chapterId?: string;
}
