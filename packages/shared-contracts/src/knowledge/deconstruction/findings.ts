import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";
import { craftCardCategorySchema } from "../craft/card-categories";

/** What the analysis of one dimension found in one chapter, arc or book. */
export const deconFindingsSchema = z.object({
  findings: z.array(
    z.object({
      /** One sentence. */
      insight: nonEmptyText,
      elaboration: nonEmptyText,
      /** The passages that echo the finding, such as where a set-up pays off. */
      evidence: z
        .array(
          z.object({
            /** Paragraphs numbered through the whole material. */
            paraRange: z.object({ start: countFromZero, end: countFromZero }),
            quote: nonEmptyText,
          }),
        )
        .min(1),
      /** How to file the finding as a craft card. Null when it shall not become one. */
      craftHint: z
        .object({
          category: craftCardCategorySchema.optional(),
          termHint: nonEmptyText.optional(),
          tags: z.array(nonEmptyText).optional(),
        })
        .nullable(),
    }),
  ),
  synthesis: z.string(),
});
export type DeconFindings = z.infer<typeof deconFindingsSchema>;
