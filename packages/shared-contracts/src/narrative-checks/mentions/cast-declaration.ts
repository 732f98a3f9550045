import { z } from "zod";
import { nonEmptyText, trimmedText } from "../../record-rules/field-rules";

/** Stands on a line of its own after the declaration. */
export const CAST_DECLARATION_STOP_MARKER = "<CAST_DECLARATION_READY>";

export const castPresentEntrySchema = z.object({
  /** As the text calls them, which may be a nickname. */
  name: nonEmptyText,
  /** The name or id of the card that the name belongs to. */
  card: nonEmptyText.optional(),
});
export type CastPresentEntry = z.infer<typeof castPresentEntrySchema>;

export const castMentionedEntrySchema = z.object({
  name: nonEmptyText,
  /** The name or id of the card that the name belongs to. */
  belongsTo: nonEmptyText.optional(),
});
export type CastMentionedEntry = z.infer<typeof castMentionedEntrySchema>;

/** What the writer says after a chapter: who acted in it, and who was only spoken of. */
export const castDeclarationSchema = z.object({
  /** The chapter in a sentence or two, for a reader who has just finished it. */
  synopsis: trimmedText,
  present: z.array(castPresentEntrySchema),
  mentioned: z.array(castMentionedEntrySchema),
});
export type CastDeclaration = z.infer<typeof castDeclarationSchema>;
