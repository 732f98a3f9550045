import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

// The script, its storyboard and the clips made from it. Novels carry an empty storyboard and nothing else of this.

const place = z.number().int();

export const dialogueSchema = z.object({
  id: nonEmptyText,
  character_id: nonEmptyText,
  line: nonEmptyText,
  direction: z.string().optional(),
  emotion: z.string().optional(),
});

export const sceneStatusSchema = z.enum(["draft", "revised", "final"]);

/** A scene of the script. The scenes of a story's structure are those of the scene graph. */
export const sceneSchema = z.object({
  id: nonEmptyText,
  title: nonEmptyText,
  sort_order: place,
  summary: z.string().optional(),
  /** Relative to the project folder. */
  content_file: nonEmptyText,
  location_id: z.string().optional(),
  time_of_day: z.string().optional(),
  status: sceneStatusSchema.optional(),
  dialogues: z.array(dialogueSchema).optional(),
});

export const scriptSchema = z.object({ scenes: z.array(sceneSchema) });

/** The chapter or script scene that a shot depicts. */
export const sourceRefSchema = z.object({
  module: z.enum(["novel", "script"]),
  entity_id: nonEmptyText,
});

export const shotSchema = z.object({
  id: nonEmptyText,
  sort_order: place,
  source_ref: sourceRefSchema.optional(),
  description: nonEmptyText,
  image_prompt: z.string().optional(),
  image_url: z.string().optional(),
  duration: z.number().positive().optional(),
  camera_lens: z.enum(["macro", "portrait", "wide", "ultra_wide"]).optional(),
  camera_movement: z.string().optional(),
  aspect_ratio: z.enum(["16:9", "2.35:1", "4:3"]).optional(),
  lighting_mood: z.enum(["natural", "golden_hour", "noir", "cinematic_blue"]).optional(),
});

export const storyboardSchema = z.object({ shots: z.array(shotSchema) });

export const clipStatusSchema = z.enum(["pending", "generating", "completed", "failed"]);

export const clipSchema = z.object({
  id: nonEmptyText,
  shot_id: nonEmptyText,
  sort_order: place,
  start_time: z.number().min(0),
  end_time: z.number().min(0),
  video_url: z.string().optional(),
  status: clipStatusSchema.optional(),
});

export const videoSchema = z.object({ clips: z.array(clipSchema) });
