import { z } from "zod";
import { ledgerStamp, nonEmptyText, unitInterval, utcDateTime } from "../record-rules/field-rules";
import { partialRecord } from "../record-rules/partial-record";
import { limitedText } from "../text/limited-text";

export const promiseStatusSchema = z.enum(["open", "fulfilled", "abandoned"]);
export type PromiseStatus = z.infer<typeof promiseStatusSchema>;

/** How far the text has come with a promise. Always read from its beats, never stored. */
export const promiseDerivedStageSchema = z.enum(["unplanted", "planted", "echoed", "paid_off"]);
export type PromiseDerivedStage = z.infer<typeof promiseDerivedStageSchema>;

export const promiseBeatKindSchema = z.enum(["plant", "advance", "setback", "payoff"]);
export type PromiseBeatKind = z.infer<typeof promiseBeatKindSchema>;

/** Something the story owes its reader. */
export const promiseEntrySchema = z.object({
  id: nonEmptyText,
  title: limitedText(200).min(1),
  summary: nonEmptyText,
  /** The effect the payoff should have; only the writer of the payoff scene may see it. */
  payoffExpectation: z.string().optional(),
  status: promiseStatusSchema.default("open"),
  importance: unitInterval.default(0.5),
  category: nonEmptyText.optional(),
  tags: z.array(nonEmptyText).default([]),
  /** Promises with one `factKey` are the same debt, seen on different axes of the world. */
  factKey: nonEmptyText.optional(),
  /** A suggested rhythm; nothing enforces it. */
  cadenceChapters: z.number().int().min(1).optional(),
  /** The episode by which the payoff is due. Without it a promise is never overdue. */
  deadlineEpisodeId: nonEmptyText.optional(),
  source_type: z.enum(["emergent", "manual", "agent", "imported", "migrated_foreshadow"]).default("emergent"),
  related_asset_ids: z.array(nonEmptyText).default([]),
  related_promise_ids: z.array(nonEmptyText).default([]),
  notes: z.string().optional(),
  /** Whether a payoff fulfils the promise. Off for a thread that goes on after a milestone. */
  autoFulfill: z.boolean().default(true),
  sourceRefs: z.array(nonEmptyText).default([]),
  created_at: utcDateTime.optional(),
  updated_at: utcDateTime.optional(),
});
export type PromiseEntry = z.infer<typeof promiseEntrySchema>;

/** A scene in which a promise is planted, moved or paid off. */
export const promiseBeatSchema = z.object({
  id: nonEmptyText,
  promiseId: nonEmptyText,
  sceneRef: nonEmptyText,
  episodeId: nonEmptyText.optional(),
  kind: promiseBeatKindSchema,
  /** The instruction for this one beat; only the writer of its scene may see it. */
  note: z.string().optional(),
  /** The gap between the characters' views from which the beat arose, kept as it came for audits. */
  emergedFromGap: z.record(z.string(), z.unknown()).optional(),
  /** The sentence of the chapter that shows the beat. */
  grounding: z.string().optional(),
  created_at: utcDateTime.optional(),
});
export type PromiseBeat = z.infer<typeof promiseBeatSchema>;

export const promiseRegistrySchema = z.object({
  promises: z.array(promiseEntrySchema).default([]),
  beats: z.array(promiseBeatSchema).default([]),
  ...ledgerStamp,
});
export type PromiseRegistry = z.infer<typeof promiseRegistrySchema>;

/** Names only what it sets, so that writing to a stored promise keeps the rest. */
export const promiseEntryWriteSchema = partialRecord(promiseEntrySchema).extend(
  promiseEntrySchema.pick({ id: true, title: true, summary: true }).shape,
);
export type PromiseEntryWrite = z.infer<typeof promiseEntryWriteSchema>;

export const promiseBeatWriteSchema = promiseBeatSchema.partial({ id: true });
export type PromiseBeatWrite = z.infer<typeof promiseBeatWriteSchema>;

/** The first beat of a promise that is written along with it. */
export const promiseFirstBeatWriteSchema = promiseBeatSchema.partial({ id: true, promiseId: true });
export type PromiseFirstBeatWrite = z.infer<typeof promiseFirstBeatWriteSchema>;

/** A beat never moves to another promise or scene. */
export const updateBeatPatchSchema = promiseBeatSchema.omit({ id: true, promiseId: true, sceneRef: true }).partial();
export type UpdateBeatPatch = z.infer<typeof updateBeatPatchSchema>;

export const promiseActionSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("add_promise"),
    promise: promiseEntryWriteSchema,
    firstBeat: promiseFirstBeatWriteSchema.optional(),
  }),
  z.object({ type: z.literal("add_beat"), beat: promiseBeatWriteSchema }),
  z.object({ type: z.literal("update_beat"), beatId: nonEmptyText, patch: updateBeatPatchSchema }),
  z.object({ type: z.literal("remove_promise"), promiseId: nonEmptyText }),
  z.object({ type: z.literal("remove_beat"), beatId: nonEmptyText }),
]);
export type PromiseAction = z.infer<typeof promiseActionSchema>;
