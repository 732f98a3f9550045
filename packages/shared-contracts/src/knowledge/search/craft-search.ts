/*
 * Describes both ends of a craft search: the query, which may be empty, and the hit with its
 * ranks.
 */
import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { hitLimit, hitRanks } from "./search-parameters";

export const craftHitSchema = z.object({
  craftId: z.string(),
  craftType: z.string(),
  sourceKind: z.string(),
  name: z.string(),
  bodyText: z.string(),
  ...hitRanks,
});
export type CraftHit = z.infer<typeof craftHitSchema>;

/**
 * For `k`, 80 becomes 50, 0 becomes 1 and a missing value 10; 2.5 is refused.
 */
export const tessaryCraftQuerySchema = z.object({
  query: z.string().default(""),
  craft_type: z.string().optional(),
  tags: z.array(nonEmptyText).optional(),
  k: hitLimit,
});
export type TessaryCraftQuery = z.infer<typeof tessaryCraftQuerySchema>;
