import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { structurePatternSchema } from "./structure-patterns";

/** A promise that the genre makes to the reader, such as a happy ending. `type` is a free category. */
export const commitmentEntrySchema = z.object({
  type: nonEmptyText,
  content: nonEmptyText,
});
export type CommitmentEntry = z.infer<typeof commitmentEntrySchema>;

/** What the author set out to write. */
export const creativeBriefSchema = z.object({
  genre: z.string().optional(),
  theme: z.string().optional(),
  tone: z.string().optional(),
  audience: z.string().optional(),
  length: z.string().optional(),
  /** Absent means the same as "blank". */
  structure_pattern: structurePatternSchema.optional(),
  taboos: z.array(z.string()).default([]),
  userConstraints: z.array(z.string()).default([]),
  /** The author's first idea, kept word for word and never rewritten. */
  rawRequirement: z.string(),
  genre_tags: z.array(nonEmptyText).default([]),
  commitments: z.array(commitmentEntrySchema).default([]),
  emotion_arc_template: z.string().optional(),
  /** The kinds of payoff moment that the author wants. */
  shuangdian_preferences: z.array(nonEmptyText).default([]),
  power_system_type: z.string().optional(),
});
export type CreativeBrief = z.infer<typeof creativeBriefSchema>;
