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
