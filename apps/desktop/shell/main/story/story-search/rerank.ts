/*
 * Reorders search hits by the scores of a rerank model and cuts them to k. Where there is no
 * model, the call fails or the number of scores is wrong, the first k hits come back in the order
 * they arrived in, so a caller gets a result either way. The scoring call can be handed in; by
 * default it goes to the model's endpoint with a time limit.
 */
import { rerank } from "@tessary/model-protocols";
import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";

/** For the query's vector and for the second opinion alike: an agent waits for both. */
export const SEARCH_CALL_TIMEOUT_MS = 30_000;

export interface RankedHit {
  name: string;
  bodyText: string;
  summaryText?: string;
  /**
   * Set only on hits that were reranked, so its absence shows that the order is the one they came
   * in.
   */
  rerankScore?: number;
}

/** One score for each document, in their order. */
export type ScoreDocuments = (
  model: ResolvedModel,
  query: string,
  documents: readonly string[],
  taskType: string,
) => Promise<readonly number[]>;

export interface RerankNeeds {
  models: Pick<ModelResolution, "resolveRerankModel" | "resolveModelToCall">;
  log: Logger;
  scoreDocuments?: ScoreDocuments;
}

/** Lets a rerank model put the candidates in order, where the author has one. Otherwise they stay as they are. */
export function createRerank({ models, log, scoreDocuments = defaultRerank }: RerankNeeds) {
  // A failure to resolve the model counts as having none.
  const resolveModel = (): ResolvedModel | undefined => {
    try {
      return models.resolveRerankModel();
    } catch (error) {
      log.warn({ err: errorMessage(error) }, "rerank: resolveModel threw - skipping rerank stage");
      return undefined;
    }
  };

  return async function rerankCandidates<Hit extends RankedHit>(
    query: string,
    candidates: readonly Hit[],
    k: number,
    taskType: string,
  ): Promise<Hit[]> {
    // The answer for each early exit and failure below.
    const asFound = candidates.slice(0, k);
    // A single hit has no order to change, and a blank query gives nothing to score against, so
    // neither costs a call.
    if (candidates.length < 2 || query.trim() === "") return asFound;
    const model = resolveModel();
    if (!model) return asFound;
    const { modelId } = model;
    try {
      const callable = await models.resolveModelToCall(model);
      // All candidates are scored, not just the first k, so that one from further down can move
      // up.
      const scores = await scoreDocuments(callable, query, candidates.map(buildRerankDoc), taskType);
      // Scores belong to hits by place alone, so a list of another length can't be assigned.
      if (scores.length !== candidates.length) {
        log.warn(
          { expected: candidates.length, got: scores.length, model: modelId },
          "rerank: score count mismatch - skipping rerank stage",
        );
        return asFound;
      }
      // The sort is stable: scores of 0.1, 0.9 and 0.9 put the second hit first, the third next
      // and the first last. The hits are copied, so the candidates stay as they were.
      return candidates
        .map((hit, place) => ({ ...hit, rerankScore: scores[place] ?? 0 }))
        .sort((one, other) => other.rerankScore - one.rerankScore)
        .slice(0, k);
    } catch (error) {
      log.warn(
        { err: errorMessage(error), model: modelId },
        "rerank: endpoint failed - skipping rerank stage (RRF top-k)",
      );
      return asFound;
    }
  };
}

const defaultRerank: ScoreDocuments = async (model, query, documents, taskType) => {
  // The signal is made for each call, as its time starts to run at once. When it fires, the
  // rejection ends in the catch of rerankCandidates.
  const context = { taskType, signal: AbortSignal.timeout(SEARCH_CALL_TIMEOUT_MS) };
  const { scores } = await rerank(model, { query, documents: [...documents] }, context);
  return scores;
};

/**
 * Without a name the brackets are left out too, and without name and summary the body goes alone,
 * with no empty line before it.
 */
export function buildRerankDoc({ name, summaryText = "", bodyText }: RankedHit): string {
  const head = `${name && `【${name}】`}${summaryText}`.trim();
  return head ? `${head}\n${bodyText}` : bodyText;
}
