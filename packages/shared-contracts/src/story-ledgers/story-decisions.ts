import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

export const storyDecisionStatusSchema = z.enum(["open", "decided", "superseded", "dropped"]);
export type StoryDecisionStatus = z.infer<typeof storyDecisionStatusSchema>;

/**
 * Who registered a decision. Only "user" is the author's own ruling and protected. "escalate_accepted" is kept apart
 * from "accept_as_truth" because there the author confirmed that the text departs from the plan.
 */
export const storyDecisionSourceSchema = z.enum([
  "director",
  "accept_as_truth",
  "escalate_accepted",
  "user",
  "workbench",
  "arc-audit",
]);
export type StoryDecisionSource = z.infer<typeof storyDecisionSourceSchema>;

/** A major fork of the story that someone settled or left open. Without `relatedEpisodeId` it concerns the whole story. */
export const storyDecisionSchema = z.object({
  id: nonEmptyText,
  summary: nonEmptyText,
  reason: nonEmptyText,
  alternatives: z.array(z.string()).default([]),
  risk: nonEmptyText,
  status: storyDecisionStatusSchema.default("open"),
  source: storyDecisionSourceSchema.default("accept_as_truth"),
  landingState: z.string().optional(),
  supersededBy: z.string().optional(),
  relatedEpisodeId: z.string().optional(),
  dropReason: z.string().optional(),
  createdAt: nonEmptyText,
});
export type StoryDecision = z.infer<typeof storyDecisionSchema>;

/** A decision on its way into the record, which stamps the time itself. */
export const storyDecisionDraftSchema = storyDecisionSchema
  .omit({ createdAt: true })
  .extend({ source: storyDecisionSourceSchema.default("workbench") });
export type StoryDecisionDraft = z.infer<typeof storyDecisionDraftSchema>;

export const storyDecisionActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("register"), decision: storyDecisionDraftSchema }),
  z.object({ op: z.literal("supersede"), oldId: nonEmptyText, decision: storyDecisionDraftSchema }),
  z.object({ op: z.literal("drop"), id: nonEmptyText, reason: nonEmptyText }),
]);
export type StoryDecisionAction = z.infer<typeof storyDecisionActionSchema>;

export const storyDecisionsUpdateRequestSchema = z.object({
  actions: z.array(storyDecisionActionSchema).min(1),
  /** Write at once instead of staging a patch for the author's review. */
  autoApply: z.boolean().optional(),
  /** Allow changes to the author's own decisions. */
  force: z.boolean().optional(),
});
export type StoryDecisionsUpdateRequest = z.infer<typeof storyDecisionsUpdateRequestSchema>;

/** A settled decision is never edited back: whoever thinks again supersedes it, so that the record keeps its history. */
export const STORY_DECISION_TRANSITIONS: Readonly<Record<StoryDecisionStatus, readonly StoryDecisionStatus[]>> = {
  open: ["open", "decided", "superseded", "dropped"],
  decided: ["superseded", "dropped"],
  superseded: [],
  dropped: [],
};

export function assertTransition(from: StoryDecisionStatus, to: StoryDecisionStatus): boolean {
  return STORY_DECISION_TRANSITIONS[from].includes(to);
}
