import { z } from "zod";
import { nonEmptyText, utcDateTime } from "../record-rules/field-rules";

/** A written chapter that the author has neither accepted nor rejected yet. */
export const waitingChapterSchema = z.object({
  /** The conversation that offers it. */
  sessionId: nonEmptyText,
  createdAt: utcDateTime,
  /** The data of its "chapter_candidate" patch. What else stands in it is checked when the chapter is accepted. */
  data: z.looseObject({ chapterId: nonEmptyText, candidate: z.looseObject({ content: nonEmptyText }) }),
});
export type WaitingChapter = z.infer<typeof waitingChapterSchema>;

/** The draft of a run that waits for the author's decision, as they have corrected it so far. */
export const reviewedDraftSchema = z.object({ sessionId: nonEmptyText, chapterId: nonEmptyText, text: nonEmptyText });
export type ReviewedDraft = z.infer<typeof reviewedDraftSchema>;
