import { z } from "zod";
import { bracketSpan, parseJson } from "../model-replies/json-candidates";
import { findInReply } from "../model-replies/reply-json";
import { nonEmptyText } from "../record-rules/field-rules";
import { selectionAnchorSchema } from "../setting-documents/selection-anchor";

/** "hard" comes from the author's own words, "soft" was inferred by the model. */
export const LOCK_AUTHORITIES = ["hard", "soft"] as const;
export const lockAuthoritySchema = z.enum(LOCK_AUTHORITIES);
export type LockAuthority = z.infer<typeof lockAuthoritySchema>;

/** Something that the revision must leave as it is. */
export const lockedItemSchema = z.object({
  field: nonEmptyText,
  authority: lockAuthoritySchema,
  evidence: z.string().optional(),
});
export type LockedItem = z.infer<typeof lockedItemSchema>;

export const REVISION_INTENT_SOURCES = ["user-directive", "audit-finding", "redo-feedback"] as const;
export const revisionIntentSourceSchema = z.enum(REVISION_INTENT_SOURCES);
export type RevisionIntentSource = z.infer<typeof revisionIntentSourceSchema>;

/** How a draft is to be revised. */
export const revisionIntentSchema = z.object({
  change: z.object({ summary: nonEmptyText, details: z.array(nonEmptyText).min(1).optional() }),
  lockedItems: z.array(lockedItemSchema),
  rationale: z.object({ source: revisionIntentSourceSchema, note: z.string() }),
  provenance: z.object({
    /** Word for word as the author gave it. */
    rawUserInstruction: z.string(),
    compilerNote: z.string(),
  }),
  /** The passage to revise; without one it is the whole chapter. */
  scope: z.object({ anchor: selectionAnchorSchema, chapterId: z.string().optional() }).optional(),
  /** The prose follows a change of the scene graph, so its structure may change; only the locked items hold. */
  structuralEdit: z.boolean().optional(),
});
export type RevisionIntent = z.infer<typeof revisionIntentSchema>;

/** Reads the intent from a model's reply. Its `scope` is not to be trusted: the caller sets the anchor itself. */
export function parseRevisionIntent(content: string): RevisionIntent | undefined {
  return findInReply(content, bracketSpan, tryExtractRevisionIntent);
}

export function tryExtractRevisionIntent(candidate: string): RevisionIntent | undefined {
  return coerceRevisionIntent(parseJson(candidate));
}

export function coerceRevisionIntent(raw: unknown): RevisionIntent | undefined {
  return revisionIntentSchema.safeParse(raw).data;
}
