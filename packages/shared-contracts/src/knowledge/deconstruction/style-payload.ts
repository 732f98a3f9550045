import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { materialIdSchema } from "../identifiers";
import { deconSpanSchema } from "./book-facts";

/** The sections of a style card in their order. */
export const DECON_STYLE_SECTION_KEYS = [
  "voice",
  "stats",
  "syntax",
  "narrative",
  "dialogue",
  "description",
  "imagery",
  "emotion",
  "info",
  "character",
  "expectation",
  "prohibitions",
  "excerpt",
  "appendix",
] as const;
export const deconStyleSectionKeySchema = z.enum(DECON_STYLE_SECTION_KEYS);
export type DeconStyleSectionKey = z.infer<typeof deconStyleSectionKeySchema>;

export const deconStylePayloadSchema = z
  .object({
    sections: z.partialRecord(deconStyleSectionKeySchema, nonEmptyText),
    /** Where the excerpt stands in the novel. */
    excerptAnchors: z.array(deconSpanSchema).min(1),
    bookTitle: nonEmptyText.nullable(),
    materialId: materialIdSchema,
  })
  // Code writes these three; a model that fails can only cost the others.
  .refine(({ sections }) => sections.stats && sections.excerpt && sections.appendix, {
    error: "纯代码三节（stats/excerpt/appendix）必出——确定性产物不缺省",
  });
export type DeconStylePayload = z.infer<typeof deconStylePayloadSchema>;
