import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { jsonValueSchema } from "../record-rules/json-value";

/** Orders events on the story's own timeline: neither a clock nor the order of the chapters. */
const storyTime = z.number().int();

/** Where one subject stands at one story time, folded from its patches. */
export const reducedStateSchema = z.record(z.string(), jsonValueSchema);
export type ReducedState = z.infer<typeof reducedStateSchema>;

export const worldPatchOpSchema = z.enum(["replace", "increment", "remove", "append"]);
export type WorldPatchOp = z.infer<typeof worldPatchOpSchema>;

/** The five dimensions of world state. "cognitive" holds what a character believes, right or wrong. */
export const worldPatchAxisSchema = z.enum(["physical", "cognitive", "emotional", "relational", "factional"]);
export type WorldPatchAxis = z.infer<typeof worldPatchAxisSchema>;

/** "derived" was read from the prose; "amendment" corrects it and wins at equal story time. */
export const worldPatchSourceSchema = z.enum(["derived", "amendment"]);
export type WorldPatchSource = z.infer<typeof worldPatchSourceSchema>;

/** Whatever the world state tells of: a character, an item, a faction. It outlives the slices that mention it. */
export const worldSubjectSchema = z.object({
  id: nonEmptyText,
  /** Open vocabulary; "entity" where the type is unknown. */
  type: nonEmptyText,
  name: z.string().optional(),
  sourceCardId: z.string().optional(),
  firstSeenStoryTime: storyTime,
});
export type WorldSubject = z.infer<typeof worldSubjectSchema>;

export const worldSubjectInputSchema = worldSubjectSchema;
export type WorldSubjectInput = WorldSubject;

/** The patches of one story time. */
export const worldSliceSchema = z.object({
  id: nonEmptyText,
  /** The project's number in the registry, not the id inside its document. */
  projectId: nonEmptyText,
  storyTime,
  /** A label of the timeline, "event" when omitted. */
  kind: z.string().optional(),
  title: nonEmptyText,
  summary: z.string().optional(),
  /** Older slices carry their episode only in their id, before the last ":". */
  episodeId: nonEmptyText.optional(),
});
export type WorldSlice = z.infer<typeof worldSliceSchema>;

export const worldSliceInputSchema = worldSliceSchema.omit({ projectId: true });
export type WorldSliceInput = z.infer<typeof worldSliceInputSchema>;

/** One small change to the state of one subject at one story time. */
export const worldPatchSchema = z.object({
  id: nonEmptyText,
  sliceId: nonEmptyText,
  subjectId: nonEmptyText,
  /** JSON Pointer into the subject's state. */
  path: nonEmptyText,
  op: worldPatchOpSchema,
  /** Missing for a plain remove only. */
  value: jsonValueSchema.optional(),
  axis: worldPatchAxisSchema,
  source: worldPatchSourceSchema,
  summary: z.string().optional(),
  storyTime,
  /** The scene in which the character learnt it; cognitive axis only. */
  evidenceSceneId: nonEmptyText.optional(),
});
export type WorldPatch = z.infer<typeof worldPatchSchema>;

/** A patch as extractors and tools write it. The rest comes from the writer and the slice. */
export const worldPatchInputSchema = worldPatchSchema.omit({ id: true, sliceId: true, source: true, storyTime: true });
export type WorldPatchInput = z.infer<typeof worldPatchInputSchema>;
