import { z } from "zod";
import { nonEmptyText, trimmedText } from "../record-rules/field-rules";

export const researchBriefEntryKindSchema = z.enum(["asset", "chapter", "scene", "promise", "summary"]);
export type ResearchBriefEntryKind = z.infer<typeof researchBriefEntryKindSchema>;

export const researchBriefKeyFactSchema = z.object({
  fact: nonEmptyText,
  /** Where it can be checked. */
  source: trimmedText,
});
export type ResearchBriefKeyFact = z.infer<typeof researchBriefKeyFactSchema>;

/** Something that the writer looked up. */
export const researchBriefEntrySchema = z.object({
  ref: nonEmptyText,
  kind: researchBriefEntryKindSchema,
  key_facts: z.array(researchBriefKeyFactSchema).min(1),
});
export type ResearchBriefEntry = z.infer<typeof researchBriefEntrySchema>;

export const researchBriefIssueSchema = z.object({
  desc: nonEmptyText,
  /** A contradiction stops the chapter until the author has decided. */
  severity: z.enum(["info", "warn", "contradiction"]),
});
export type ResearchBriefIssue = z.infer<typeof researchBriefIssueSchema>;

export const researchBriefExecutionPlanSchema = z.object({
  /** Names the scene; its outline is not repeated. */
  scene_ref: nonEmptyText,
  beat_coverage: z.string(),
  notes: z.string().optional(),
});
export type ResearchBriefExecutionPlan = z.infer<typeof researchBriefExecutionPlanSchema>;

/** Where the writer means to leave the author's plan, said before writing. */
export const researchBriefDeviationSchema = z.object({
  scene_ref: nonEmptyText,
  plan_says: nonEmptyText,
  brief_says: nonEmptyText,
  reason: nonEmptyText,
});
export type ResearchBriefDeviation = z.infer<typeof researchBriefDeviationSchema>;

/** What the writer found out before drafting a chapter. Whether it is enough is for the verifier to say. */
export const researchBriefSchema = z.object({
  entries: z.array(researchBriefEntrySchema),
  issues: z.array(researchBriefIssueSchema),
  execution_plan: z.array(researchBriefExecutionPlanSchema),
  deviations: z.array(researchBriefDeviationSchema),
  /** One sentence on how the chapter is meant to be written. */
  plan: nonEmptyText,
});
export type ResearchBrief = z.infer<typeof researchBriefSchema>;
