import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { contentHashSchema, deconJobIdSchema } from "../identifiers";

/**
 * The steps of a job, in their order: name dictionary (p1a), chapter facts (p1b), merged entities (p1c), canon (p2),
 * chapter labels (p3a), arcs and statistics (p3b), findings of a dimension (p4:), reports (p5:), craft cards (p6).
 */
export const DECON_PASS_PATTERN = /^(?:p1[abc]|p2|p3[ab]|p6|p[45]:[a-z0-9_-]+)$/;
export const deconPassSchema = z.string().regex(DECON_PASS_PATTERN);

/** The unit of a pass that takes the whole book at once. */
export const DECON_PASS_UNIT_ALL = "all";

/** Passes that work by chapter, domain, arc or scene. A final "*" stands for every ending. */
export const DECON_ILLEGAL_ALL_UNIT_PASSES: readonly string[] = [
  "p1b",
  "p2",
  "p3a",
  "p3b",
  "p4:*",
  "p5:chapter_review",
  "p5:scene_annotation",
];
/** Excepted from the list above. */
export const DECON_LEGAL_ALL_UNIT_PASSES: readonly string[] = ["p4:style"];

/** Whether a state of this pass with the unit "all" is a left-over and no real piece of work. */
export function isIllegalDeconAllUnitPass(pass: string): boolean {
  if (DECON_LEGAL_ALL_UNIT_PASSES.includes(pass)) return false;
  return DECON_ILLEGAL_ALL_UNIT_PASSES.some((entry) =>
    entry.endsWith("*") ? pass.startsWith(entry.slice(0, -1)) : pass === entry,
  );
}

export const deconPassStatusSchema = z.enum(["pending", "running", "done", "failed", "capped"]);
export type DeconPassStatus = z.infer<typeof deconPassStatusSchema>;

/** How far one unit of a pass has come. */
export const deconPassStateSchema = z.object({
  jobId: deconJobIdSchema,
  pass: deconPassSchema,
  unit: nonEmptyText,
  status: deconPassStatusSchema,
  /** Kind and key of the product, such as "facts:12". */
  outputRef: z.string().nullable(),
  /** Tells whether a finished product may be used again. */
  outputHash: contentHashSchema.nullable(),
  updatedAt: nonEmptyText,
});
export type DeconPassState = z.infer<typeof deconPassStateSchema>;
