import { z } from "zod";

/** The agent that proposes a note is held to the same length. */
export const AUTHOR_PROFILE_NOTE_MAX_LENGTH = 4000;

/** An observation about the author that they accepted for their profile. */
export const applyAuthorProfileNoteInputSchema = z.object({
  note: z.string().min(1).max(AUTHOR_PROFILE_NOTE_MAX_LENGTH),
});
export type ApplyAuthorProfileNoteInput = z.infer<typeof applyAuthorProfileNoteInputSchema>;
