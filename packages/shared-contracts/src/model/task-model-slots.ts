import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

/** The kinds of work that the author can give a model of their own, in the order in which they are listed. */
export const taskModelSlotSchema = z.enum([
  "writer-selfcheck",
  "writer-draft",
  "review-judge",
  "plan-review",
  "multi-review",
  "route-judge",
  "revision-guard",
  "extraction",
  "dispatch",
  "dialogue",
]);
export type TaskModelSlot = z.infer<typeof taskModelSlotSchema>;

export const slotFallbackEntrySchema = z.object({
  keyId: nonEmptyText,
  modelId: nonEmptyText,
  thinking: z.enum(["auto", "off", "low", "medium", "high", "max"]).optional(),
  thinkingCustom: nonEmptyText.optional(),
});
export type SlotFallbackEntry = z.infer<typeof slotFallbackEntrySchema>;

export const slotAssignmentSchema = slotFallbackEntrySchema.extend({
  /** Tried in order after the slot's own model. */
  fallbacks: z.array(slotFallbackEntrySchema).min(1).optional(),
  /** Copied from the assigned model when the slot is resolved; never stored. */
  contextWindowTokens: z.number().int().positive().optional(),
});
export type SlotAssignment = z.infer<typeof slotAssignmentSchema>;

/** Any of the slots may be missing; a key that is no slot is refused. */
export const taskModelRecordSchema = z.partialRecord(taskModelSlotSchema, slotAssignmentSchema);
export type TaskModelRecord = z.infer<typeof taskModelRecordSchema>;

/** Also the stem of the preset's file name. */
export const taskPresetNameSchema = z.string().regex(/^[A-Za-z0-9_-]{1,64}$/);

export const taskPresetSummarySchema = z.object({
  name: nonEmptyText,
  slotCount: countFromZero,
  hasFallbacks: z.boolean(),
});
export type TaskPresetSummary = z.infer<typeof taskPresetSummarySchema>;

export type TaskPresetResult =
  | { ok: true }
  | { ok: false; error: "invalid-name" | "no-slots" | "not-found" | "operation-failed" };
