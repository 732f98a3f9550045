import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";

export const tagCategorySchema = z.enum([
  "character",
  "event",
  "foreshadow",
  "setting",
  "location",
  "item",
  "emotion",
  "power",
]);
export type TagCategory = z.infer<typeof tagCategorySchema>;

export const structuredTagSchema = z.object({
  category: tagCategorySchema,
  value: nonEmptyText,
  /** The part that the tagged thing plays in the memory. A match on the subject counts most in recall. */
  role: z.enum(["subject", "object", "context"]).default("context"),
});
export type StructuredTag = z.infer<typeof structuredTagSchema>;

/** One tagged thing, so that its names of different chapters meet. */
export const tagRegistryEntrySchema = z.object({
  /** The category, a colon and the canonical name. */
  id: nonEmptyText,
  category: tagCategorySchema,
  canonicalName: nonEmptyText,
  aliases: z.array(z.string()).default([]),
  lastSeenChapter: countFromZero.default(0),
});
export type TagRegistryEntry = z.infer<typeof tagRegistryEntrySchema>;

export const tagRegistrySchema = z.object({
  novelId: nonEmptyText,
  entries: z.array(tagRegistryEntrySchema).default([]),
  version: countFromZero.default(0),
});
export type TagRegistry = z.infer<typeof tagRegistrySchema>;
