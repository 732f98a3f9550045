/*
 * Searches a list of SearXNG instances as if they were one engine. They are asked in the given
 * order, and the first with hits ends the search. Failures and empty answers lead on to the next
 * instance, except when the caller has stopped the search.
 */
import { ResearchNetworkError } from "../../../../../research-network/research-errors";
import {
  type EngineAdapter,
  type EngineFetch,
  EngineUnavailableError,
  emptyResult,
  type FoundPage,
  hostOf,
  httpFailure,
} from "./engine";
import { foundPages, parseReply, pickString } from "./json-fields";

/** Search instances that the author runs or trusts, asked one after the other until one finds something. */
export function createSearxngAdapter(
  id: "searxng" | "searxng-local",
  instances: readonly string[],
  fetchEngine: EngineFetch,
): EngineAdapter {
  const ask = async (instance: string, query: string, signal?: AbortSignal): Promise<FoundPage[]> => {
    // Slashes at the end are cut off first, so that an address entered with one does not yield
    // "//search".
    const url = `${instance.replace(/\/+$/, "")}/search?q=${encodeURIComponent(query)}&format=json`;
    const { ok, status, text } = await fetchEngine(url, { headers: { accept: "application/json" } }, { signal });
    if (!ok) throw httpFailure(status, url);
    const results = parseReply(text)?.results;
    // An empty list is a proper answer without hits, not a failure; anything other than a list is
    // reported as one.
    if (Array.isArray(results)) return foundPages(results, "title", (entry) => pickString(entry, "content"));
    const problem = `SearXNG 实例返回 200 但响应不是 JSON（可能未开启 json format）：${url}`;
    throw new EngineUnavailableError("http", problem);
  };

  return {
    id,
    hosts: instances.map(hostOf),
    async search(query, signal) {
      let failure: unknown;
      for (const instance of instances) {
        try {
          const hits = await ask(instance, query, signal);
          if (hits.length > 0) return hits;
        } catch (error) {
          // Asking further instances would be pointless once the caller has stopped.
          if (error instanceof ResearchNetworkError && error.reason === "abort") throw error;
          failure = error;
        }
      }
      // The last failure outweighs empty answers: if one instance gives HTTP 500 and the next
      // finds nothing, the HTTP 500 is thrown. "Empty" is left for when none failed.
      throw failure ?? emptyResult(query);
    },
  };
}
