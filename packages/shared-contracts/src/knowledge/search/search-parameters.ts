import { z } from "zod";

/** A whole number that is brought into its range instead of being refused. The model that fills it in is told the range. */
export function clampedInteger(range: { min: number; max: number; fallback: number }) {
  const { min, max, fallback } = range;
  return z
    .number()
    .int()
    .overwrite((value) => Math.min(max, Math.max(min, value)))
    .meta({ minimum: min, maximum: max })
    .default(fallback);
}

/** How many hits a search tool returns. */
export const hitLimit = clampedInteger({ min: 1, max: 50, fallback: 10 });

/** What a hit tells about how it was found. A value that is not known is left out, never empty. */
export const hitRanks = {
  /** The fused rank of the full-text and the vector search. */
  score: z.number(),
  ftsRank: z.number().optional(),
  vecDistance: z.number().optional(),
  /** Present when a rerank model had its say. */
  rerankScore: z.number().optional(),
  summaryText: z.string().optional(),
  /** Present when the vector search found the hit. */
  vectorKind: z.string().optional(),
};
