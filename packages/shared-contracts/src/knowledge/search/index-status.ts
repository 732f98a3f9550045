import { z } from "zod";
import { countFromZero } from "../../record-rules/field-rules";

export interface VectorArmCheck {
  /** Null when the author has configured no embedding model. */
  configuredModelId: string | null;
  /** Entries that still wait for their vectors. */
  pending: number;
  /** The distinct models whose vectors are stored. */
  storedModels: readonly string[];
}

/** Whether a search by meaning would miss entries: some have no vector, or one that the configured model cannot compare. */
export function isVectorArmDegraded({ configuredModelId, pending, storedModels }: VectorArmCheck): boolean {
  if (configuredModelId === null) return false;
  return pending > 0 || storedModels.some((model) => model !== configuredModelId);
}

const vectorState = {
  pending: countFromZero,
  /** The model of one stored vector. */
  model: z.string().nullable(),
  degraded: z.boolean(),
  storedModels: z.array(z.string()).optional(),
};

/** What the index settings show. A count that cannot be read is 0. */
export const indexStatusSchema = z.object({
  embeddingConfiguredModelId: z.string().nullable(),
  /** All vectors are being computed anew. */
  sweepInflight: z.boolean().optional(),
  craft: z.object({ count: countFromZero, ...vectorState }),
  story: z.object({
    /** Null when no project is open; then there is nothing to count. */
    projectId: z.string().nullable(),
    projectAssets: countFromZero,
    assetCards: countFromZero,
    settingMd: countFromZero,
    chapterChunks: countFromZero,
    chapterSummaries: countFromZero,
    ...vectorState,
  }),
});
export type IndexStatus = z.infer<typeof indexStatusSchema>;
