import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

/** A part of the prompt and about how many tokens it costs. */
export const compileReportSegmentSchema = z.object({ name: nonEmptyText, token_estimate: countFromZero });
export type CompileReportSegment = z.infer<typeof compileReportSegmentSchema>;

/** What was shortened or moved out, told to the author and the leader. */
export const compileReportDegradedSchema = z.object({ segment: nonEmptyText, action: nonEmptyText });
export type CompileReportDegraded = z.infer<typeof compileReportDegradedSchema>;

export const compileReportSchema = z.object({
  segments: z.array(compileReportSegmentSchema).min(1),
  total: countFromZero,
  degraded: z.array(compileReportDegradedSchema).min(1).optional(),
  /** Too large even after all that could be moved out is gone: the chapter should be split. */
  overloaded: z.boolean(),
});
export type CompileReport = z.infer<typeof compileReportSchema>;
