import { z } from "zod";

export const MATERIAL_ID_PATTERN = /^mat-[0-9a-f]{12}$/;
/** A SHA-256 digest. */
export const HASH_PATTERN = /^sha256:[0-9a-f]{64}$/;

export const materialIdSchema = z.string().regex(MATERIAL_ID_PATTERN);
export const contentHashSchema = z.string().regex(HASH_PATTERN);
export const craftCardIdSchema = z.string().regex(/^card-[0-9a-f]{12}$/);
export const craftTeachingIdSchema = z.string().regex(/^tea-[0-9a-f]{12}$/);
export const craftTermIdSchema = z.string().regex(/^term-[0-9a-f]{8}$/);
export const craftMergeReviewIdSchema = z.string().regex(/^mrev-[0-9a-f]{12}$/);
export const deconJobIdSchema = z.string().regex(/^decon-[0-9a-f]{12}$/);

// The craft index holds cards and passages of materials beside documents, and tells them by the beginning of their ids.
export const CARD_CRAFT_ID_PREFIX = "card:";
export const MATERIAL_CRAFT_ID_PREFIX = "mat:";

/** The id of the card that an entry of the craft index stands for; null for every other entry. */
export function decodeCardCraftId(craftId: string): string | null {
  if (!craftId.startsWith(CARD_CRAFT_ID_PREFIX)) return null;
  return craftCardIdSchema.safeParse(craftId.slice(CARD_CRAFT_ID_PREFIX.length)).data ?? null;
}
