import { z } from "zod";
import { limitedText } from "../text/limited-text";

/** The agent that proposes a note is held to the same length. */
export const AUTHOR_PROFILE_NOTE_MAX_LENGTH = 4000;

/** An observation about the author that they accepted for their profile. */
export const applyAuthorProfileNoteInputSchema = z.object({
  note: limitedText(AUTHOR_PROFILE_NOTE_MAX_LENGTH).min(1),
});
export type ApplyAuthorProfileNoteInput = z.infer<typeof applyAuthorProfileNoteInputSchema>;

/** `reason`: what to tell the author. */
export type AppliedAuthorProfileNote = { ok: true; filePath: string } | { ok: false; reason: string };
