import { z } from "zod";
import { countFromZero, trimmedText } from "../../record-rules/field-rules";

/** What a search should find. */
export const evalExpectedSchema = z
  .object({
    entryId: trimmedText.optional(),
    chapterId: trimmedText.optional(),
    /** Narrows the anchor; the end is exclusive. */
    charSpan: z
      .tuple([countFromZero, countFromZero])
      .refine(([start, end]) => start < end, { error: "charSpan 须 [起, 止) 且 起 < 止" })
      .optional(),
  })
  .refine(({ entryId, chapterId }) => entryId !== undefined || chapterId !== undefined, {
    error: "expected 至少给 entryId 或 chapterId 之一（charSpan 是加分项，不能单独作锚）",
  });
export type EvalExpected = z.infer<typeof evalExpectedSchema>;

export const evalCaseSchema = z.object({
  id: trimmedText,
  query: trimmedText,
  expected: z.array(evalExpectedSchema).min(1),
  note: z.string().optional(),
});
export type EvalCase = z.infer<typeof evalCaseSchema>;

/** Queries written by hand, each with what it should find, to measure the search by. */
export const evalSetSchema = z.object({ cases: z.array(evalCaseSchema) });
export type EvalSet = z.infer<typeof evalSetSchema>;
