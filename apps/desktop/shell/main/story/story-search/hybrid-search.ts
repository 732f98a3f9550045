import { errorMessage } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { repairIfDamaged } from "../../ground/database/repair-full-text";
import { withoutNulls } from "../../ground/database/without-nulls";
import type { ModelResolution } from "../../models/model-gateway/resolve-model";
import { defaultEmbed } from "../story-index/embedding-calls";
import { floatArrayToBuffer, getCurrentVecDim } from "../story-index/vector-table";
import { buildRrfQuery, type HybridQuery, type SearchedTable } from "./hybrid-statement";
import { createRerank, type RankedHit, type RerankNeeds, SEARCH_CALL_TIMEOUT_MS } from "./rerank";
import { searchTerms } from "./search-terms";

/** The fewest candidates for the rerank model to choose from. */
const SMALLEST_WINDOW = 20;

export interface HybridSearchNeeds extends RerankNeeds {
  database: Pick<StoryDatabase, "getDb" | "isSqliteVecAvailable">;
  models: RerankNeeds["models"] & Pick<ModelResolution, "resolveEmbeddingModel">;
}

export interface SearchableIndex extends SearchedTable {
  /** At the head of its log lines. */
  label: string;
  /** Names its calls in the usage ledger. */
  taskTypes: { embed: string; rerank: string };
}

export interface Search extends Pick<HybridQuery, "filter" | "tags"> {
  query: string;
  /** The most hits. */
  k: number;
  /** Vectors looked at for each candidate. */
  vectorsEach: number;
  /** Tells the search apart in the log. */
  logFields: Record<string, unknown>;
}

/**
 * Searches by words and by meaning. What is missing of the second, the vector extension, a model or its answer, leaves the
 * first. Throws only when the database cannot be searched.
 */
export function createHybridSearch(needs: HybridSearchNeeds) {
  const { database, models, log } = needs;
  const rerankCandidates = createRerank(needs);

  const embedQuery = async (index: SearchableIndex, query: string): Promise<Buffer | undefined> => {
    const { label, vectors, taskTypes } = index;
    const db = database.getDb();
    const model = models.resolveEmbeddingModel();
    if (!model || !database.isSqliteVecAvailable() || query.trim() === "") return undefined;
    const { modelId } = model;
    try {
      const calls = { taskType: taskTypes.embed, timeoutMs: SEARCH_CALL_TIMEOUT_MS };
      const [vector = []] = await defaultEmbed(await models.resolveModelToCall(model), [query], calls);
      const expected = getCurrentVecDim(db, vectors);
      if (vector.length === expected) return floatArrayToBuffer(vector);
      log.warn(
        { expected, got: vector.length, model: modelId },
        `${label}: query embedding dim mismatch - skipping vector arm`,
      );
    } catch (error) {
      log.warn({ err: errorMessage(error) }, `${label}: query embed failed - skipping vector arm`);
    }
    return undefined;
  };

  return async function search<Hit extends RankedHit & { ftsRank?: number }>(
    index: SearchableIndex,
    given: Search,
  ): Promise<Hit[]> {
    const { query, k, vectorsEach, logFields, filter, tags } = given;
    const { label, taskTypes } = index;
    const vector = await embedQuery(index, query);
    const { phrase, words, characters } = searchTerms(query);
    const window = Math.max(k, SMALLEST_WINDOW);
    const findBy = (terms: readonly string[], withVector: Buffer | undefined): Hit[] => {
      const { sql, values } = buildRrfQuery(index, {
        filter,
        tags,
        terms,
        vector: withVector,
        window,
        vectorWindow: window * vectorsEach,
      });
      return database.getDb().prepare<[object], Hit>(sql).all(values).map(withoutNulls);
    };
    /** Where the query itself stands often enough, its single words are spared: they take longer. */
    const find = (withVector: Buffer | undefined): Hit[] => {
      if (phrase === "") return findBy([], withVector);
      const hits = findBy([phrase], withVector);
      const isEnough = words.length === 0 || hits.filter(({ ftsRank }) => ftsRank !== undefined).length >= k;
      const found = isEnough ? hits : findBy([phrase, ...words], withVector);
      return found.length > 0 || characters.length === 0 ? found : findBy([phrase, ...characters], withVector);
    };

    let candidates: Hit[];
    try {
      candidates = repairIfDamaged(database.getDb(), log, () => find(vector));
    } catch (error) {
      log.warn({ err: errorMessage(error), ...logFields }, `${label}: hybrid query failed`);
      // The vectors are the likelier cause, and without them there must still be something to search for.
      if (!vector || phrase === "") throw error;
      log.warn(logFields, `${label}: retrying FTS-only (vec arm dropped)`);
      candidates = find(undefined);
    }
    return rerankCandidates(query, candidates, k, taskTypes.rerank);
  };
}
