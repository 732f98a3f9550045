import { z } from "zod";
import { ledgerStamp, nonEmptyText } from "../record-rules/field-rules";
import { putByKey, removeFirstByKey } from "../record-rules/keyed-list";

/**
 * How a scene steers what the reader knows: told ahead of time, kept in the dark, knowing the method and waiting for
 * the result, or led to a wrong judgement.
 */
export const manipulationModeSchema = z.enum([
  "reveal_first",
  "sustain_unknown",
  "method_foreseen",
  "subjective_mislead",
]);
export type ManipulationMode = z.infer<typeof manipulationModeSchema>;

export const manipulationActionSchema = z.enum(["plant", "withhold", "release", "dramatic_irony"]);
export type ManipulationAction = z.infer<typeof manipulationActionSchema>;

export const manipulationDirectiveSchema = z.object({
  mode: manipulationModeSchema,
  actions: z.array(manipulationActionSchema).min(1),
  /** What the scene must not give away. */
  forbiddenMoves: z.array(z.string()).optional(),
  /** The fact being steered: a subject of the world state or a free description. */
  target: z.string().optional(),
});
export type ManipulationDirective = z.infer<typeof manipulationDirectiveSchema>;

/** What one scene of the scene graph tells the reader and what it keeps back. */
export const infoReleaseEntrySchema = z.object({
  id: nonEmptyText,
  sceneRef: nonEmptyText,
  episodeId: z.string().optional(),
  reveal: z.array(z.string()).optional(),
  withhold: z.array(z.string()).optional(),
  dramaticIrony: z.array(z.string()).optional(),
  directive: manipulationDirectiveSchema.optional(),
  notes: z.string().optional(),
});
export type InfoReleaseEntry = z.infer<typeof infoReleaseEntrySchema>;

export const infoReleaseMapSchema = z.object({
  entries: z.array(infoReleaseEntrySchema).default([]),
  ...ledgerStamp,
});
export type InfoReleaseMap = z.infer<typeof infoReleaseMapSchema>;

/** An update carries the whole entry: it replaces, never merges. */
export const infoReleaseActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_entry"), entry: infoReleaseEntrySchema }),
  z.object({ op: z.literal("update_entry"), entry: infoReleaseEntrySchema }),
  z.object({ op: z.literal("remove_entry"), entryId: nonEmptyText }),
]);
export type InfoReleaseAction = z.infer<typeof infoReleaseActionSchema>;

export function applyInfoReleaseActions(map: InfoReleaseMap, actions: readonly InfoReleaseAction[]): InfoReleaseMap {
  const entries = actions.reduce(
    (current, action) =>
      action.op === "remove_entry"
        ? removeFirstByKey(current, action.entryId, entryId)
        : putByKey(current, action.entry, entryId),
    map.entries,
  );
  return { ...map, entries };
}

function entryId(entry: InfoReleaseEntry): string {
  return entry.id;
}
