import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

// The lists that setting cards have replaced. Older projects still hold them, and their cards are built from them.

export const characterSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText,
  aliases: z.array(z.string()).default([]),
  appearance: z.string().optional(),
  personality: z.string().optional(),
  backstory: z.string().optional(),
  relationships: z.array(z.object({ character_id: nonEmptyText, relation: nonEmptyText })).default([]),
});

export const locationSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText,
  type: z.string().optional(),
  description: z.string().optional(),
});

export const propSchema = locationSchema;

export const assetsSchema = z.object({
  characters: z.array(characterSchema).default([]),
  locations: z.array(locationSchema).default([]),
  props: z.array(propSchema).default([]),
});
