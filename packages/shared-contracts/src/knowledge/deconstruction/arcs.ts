import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";

/** Where arcs were cut: at volumes, at labelled chapter boundaries, or nowhere, the book being one arc. */
export const deconArcOriginSchema = z.enum(["volume", "boundary", "single"]);
export type DeconArcOrigin = z.infer<typeof deconArcOriginSchema>;

export const deconArcSchema = z.object({
  index: countFromZero,
  /** That of the volume which begins with the arc. */
  title: nonEmptyText.nullable(),
  fromChapter: countFromZero,
  /** Included. */
  toChapter: countFromZero,
  chapterCount: z.number().int().positive(),
  charCount: countFromZero,
  origin: deconArcOriginSchema,
});
export type DeconArc = z.infer<typeof deconArcSchema>;

export const deconArcsPayloadSchema = z.object({
  arcs: z.array(deconArcSchema),
  /** How the cut came about. */
  audit: z.object({
    source: deconArcOriginSchema,
    /** As the chapter titles showed them. Arcs that were too small may have been merged across one. */
    volumeBoundaries: z.array(z.object({ chapterIndex: countFromZero, title: nonEmptyText })),
    candidatesTotal: countFromZero,
    candidatesUsed: countFromZero,
    arcsMerged: countFromZero,
    arcsSplit: countFromZero,
  }),
});
export type DeconArcsPayload = z.infer<typeof deconArcsPayloadSchema>;
