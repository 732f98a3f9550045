import { z } from "zod";
import { limitedText } from "../text/limited-text";

// How the author likes to work on this project. The four axes are independent: an author with a deep world may still
// want only a skeleton outline. An absent axis was not answered, and the ordinary depth applies to it.

/** How far the outline is planned before writing: the main line and its phases, volume by volume, or every chapter. */
export const outlineDepthAxisSchema = z.enum(["skeleton", "volume", "chapter"]);
export type OutlineDepthAxis = z.infer<typeof outlineDepthAxisSchema>;

/** Whether growth arcs are laid out before writing, or once the characters have come alive after some chapters. */
export const arcTimingAxisSchema = z.enum(["upfront", "as_you_go"]);
export type ArcTimingAxis = z.infer<typeof arcTimingAxisSchema>;

/** Whether writing starts from a minimal world, or from one that is laid out far enough to carry the story. */
export const worldDepthAxisSchema = z.enum(["shell", "upfront"]);
export type WorldDepthAxis = z.infer<typeof worldDepthAxisSchema>;

/** Whether a character starts as a core desire with an identity, or as a card filled in completely. */
export const characterDepthAxisSchema = z.enum(["framework", "full"]);
export type CharacterDepthAxis = z.infer<typeof characterDepthAxisSchema>;

const NOTE_MAX_CHARS = 4000;

export const creativePreferencesSchema = z.object({
  outline_depth: outlineDepthAxisSchema.optional(),
  arc_timing: arcTimingAxisSchema.optional(),
  world_depth: worldDepthAxisSchema.optional(),
  character_depth: characterDepthAxisSchema.optional(),
  /** The author's own words about the way they work. */
  note: limitedText(NOTE_MAX_CHARS).optional(),
});
export type CreativePreferences = z.infer<typeof creativePreferencesSchema>;
