import { z } from "zod";
import { countFromZero, ledgerStamp, nonEmptyText } from "../record-rules/field-rules";
import { removeAllByKey } from "../record-rules/keyed-list";
import { putBeat } from "./put-beat";

/** A phase of the outline, a line of the scene graph, or a character's growth. */
export const arcKindSchema = z.enum(["volume", "line", "growth"]);
export type ArcKind = z.infer<typeof arcKindSchema>;

/** What one chapter did to one arc. */
export const arcBeatSchema = z.object({
  id: nonEmptyText,
  episodeId: nonEmptyText,
  /** The `index` of the episode's outline: spans and stagnation are counted in it. */
  episodeIndex: countFromZero,
  /** The id of the phase or line; for a character's growth "growth:" and the id of the character's card. */
  arcRef: nonEmptyText,
  arcKind: arcKindSchema,
  action: z.enum(["advance", "close"]),
  note: z.string().optional(),
  /** The sentence of the chapter that shows the beat. */
  grounding: z.string().optional(),
});
export type ArcBeat = z.infer<typeof arcBeatSchema>;

export const arcRegistrySchema = z.object({
  beats: z.array(arcBeatSchema).default([]),
  ...ledgerStamp,
});
export type ArcRegistry = z.infer<typeof arcRegistrySchema>;

/** Whoever closes an arc has to quote the text. Stored beats are not held to it, so that older registries load. */
export const arcBeatWriteSchema = arcBeatSchema
  .partial({ id: true })
  .refine((beat) => beat.action !== "close" || Boolean(beat.grounding?.trim()), {
    path: ["grounding"],
    message: "close beat 必须带正文原句 grounding（弧闭合声明的锚定，design §2）",
  });
export type ArcBeatWrite = z.infer<typeof arcBeatWriteSchema>;

export const arcLedgerActionSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("add_beat"), beat: arcBeatWriteSchema }),
  z.object({ type: z.literal("remove_beat"), beatId: nonEmptyText }),
]);
export type ArcLedgerAction = z.infer<typeof arcLedgerActionSchema>;

/** The most beats that one query answers. */
export const ARC_QUERY_BEAT_WINDOW = 200;

export const queryArcRequestSchema = z.object({
  episodeId: nonEmptyText.optional(),
  arcRef: nonEmptyText.optional(),
});
export type QueryArcRequest = z.infer<typeof queryArcRequestSchema>;

export const arcLedgerUpdateRequestSchema = z.object({
  actions: z.array(arcLedgerActionSchema),
  /** Write at once instead of staging a patch for the author's review. */
  autoApply: z.boolean().optional(),
  /** Sent with the second call, after a model was asked to look over its change. */
  selfReviewConfirmed: z.boolean().optional(),
});
export type ArcLedgerUpdateRequest = z.infer<typeof arcLedgerUpdateRequestSchema>;

export function applyArcLedgerActions(registry: ArcRegistry, actions: readonly ArcLedgerAction[]): ArcRegistry {
  let beats = [...registry.beats];
  for (const action of actions) {
    if (action.type === "add_beat") writeArcBeat(beats, normalizeArcBeat(action.beat));
    else beats = removeAllByKey(beats, action.beatId, (beat) => beat.id);
  }
  return { ...registry, beats };
}

/** An arc has one beat per episode and action: declaring it again replaces the first. */
function writeArcBeat(beats: ArcBeat[], beat: ArcBeat): void {
  const { arcRef, episodeId, action } = beat;
  putBeat(beats, beat, (other) => other.arcRef === arcRef && other.episodeId === episodeId && other.action === action);
}

/** A beat without an id is known by its arc, episode and action. */
export function normalizeArcBeat(beat: ArcBeatWrite): ArcBeat {
  return arcBeatSchema.parse({ ...beat, id: beat.id ?? `${beat.arcRef}::${beat.episodeId}::${beat.action}` });
}

/** The beats with one more, or with one replaced. */
export function upsertArcBeat(beats: readonly ArcBeat[], beat: ArcBeat): ArcBeat[] {
  const next = [...beats];
  writeArcBeat(next, beat);
  return next;
}
