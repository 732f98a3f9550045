import { z } from "zod";
import { countFromZero, utcDateTime } from "../record-rules/field-rules";

/** The fields in which a story is planned. Every list of fields that is derived from them keeps this order. */
export const creativeFieldKeys = [
  "creative_brief",
  "world_setting",
  "outline",
  "episode_outlines",
  "growth_curve",
  "pacing_curve",
  "emotion_curve",
  "asset_cards",
  "relationship_graph",
  "promise_registry",
  "info_release_map",
  "scene_graph",
  "arc_registry",
  "creative_preferences",
] as const;

export const creativeFieldKeySchema = z.enum(creativeFieldKeys);
export type CreativeFieldKey = z.infer<typeof creativeFieldKeySchema>;

/**
 * The key under which the project document holds a field's value. Only the outline's differs from the field's own key,
 * under which metadata, patches and dependencies know it.
 */
export const FIELD_TO_KEY = { ...creativeFieldKeySchema.enum, outline: "outline_v2" } as const;

/** What is known about a field beside its value. Without this record a field is at version 0, written by the author. */
export const fieldMetadataSchema = z.object({
  version: countFromZero,
  /** Who wrote the field last. */
  source: z.enum(["user", "agent", "imported", "sync"]),
  /** The author's lock. It keeps agents and edits away until the author lifts it. */
  locked: z.boolean().default(false),
  /** Carried along as stored; what depends on what is told by `DEPENDENCY_EDGES`. */
  dependsOn: z.array(z.object({ field: creativeFieldKeySchema, version: countFromZero })).default([]),
  /** A field that this one builds on has been written since, so that this one may no longer fit. */
  stale: z.boolean().default(false),
  lastSyncedAt: utcDateTime.optional(),
});
export type FieldMetadata = z.infer<typeof fieldMetadataSchema>;
