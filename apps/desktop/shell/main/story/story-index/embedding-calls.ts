import { generateEmbeddings } from "@tessary/model-protocols";
import type { ResolvedModel } from "@tessary/shared-contracts";

/** How an index calls the embedding model. */
export interface EmbeddingCalls {
  /** Names the index in the usage ledger. */
  taskType: string;
  timeoutMs: number;
  textsPerCall: number;
}

/** Settings documents, assets and cards. */
export const CARD_EMBEDDING: EmbeddingCalls = { taskType: "kb-index-embed", timeoutMs: 30_000, textsPerCall: 1 };

/** Answers the vectors in the order of the texts, as many as the model gave. */
export type Embed = (
  model: ResolvedModel,
  texts: readonly string[],
  calls: Pick<EmbeddingCalls, "taskType" | "timeoutMs">,
) => Promise<number[][]>;

export const defaultEmbed: Embed = async (model, texts, { taskType, timeoutMs }) => {
  const context = { taskType, signal: AbortSignal.timeout(timeoutMs) };
  const { embeddings } = await generateEmbeddings(model, { input: [...texts] }, context);
  return embeddings;
};

/** How something is indexed again. */
export interface ReindexOptions {
  /** Embeds anew, with whichever model is configured now, even what has not changed. */
  force?: boolean;
  /** For a run that has chosen its model. */
  resolveModel?: () => ResolvedModel | undefined;
}
