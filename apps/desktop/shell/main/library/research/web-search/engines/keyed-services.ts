/*
 * Asks search services that reply in JSON, through one adapter shared by all of them. What differs
 * is held in a table: the path, the body of the question and the way to read the reply. The
 * adapter posts the question, rejects HTTP errors, parses the text and hands the fields to the
 * service's reader. A reply that cannot be read gives no pages, which ends as an "empty" failure.
 */
import { recordOf, recordsIn } from "@tessary/shared-contracts";
import type { OutsideAddresses } from "../../outside-addresses";
import { assertAnswered, type EngineAdapter, type EngineFetch, type FoundPage, hitsOrFailure, hostOf } from "./engine";
import { foundPages, parseReply, pickString } from "./json-fields";

interface SearchService {
  path: string;
  question(query: string): object;
  read(reply: Record<string, unknown>): FoundPage[];
}

/** Search services that programs ask with a key of the author's. An answer that is an error holds no pages. */
const SEARCH_SERVICES = {
  tavily: {
    path: "/search",
    question: (query) => ({ query, max_results: 10 }),
    read: ({ results }) => foundPages(results, "title", (entry) => pickString(entry, "content")),
  },
  bocha: {
    path: "/web-search",
    question: (query) => ({ query, summary: true, count: 10 }),
    read({ code, data }) {
      // The code may be absent, but if it is there it must be the number 200.
      if (code !== undefined && code !== 200) return [];
      const pages = recordOf(recordOf(data)?.webPages)?.value;
      return foundPages(pages, "name", (entry) => {
        // The first summary stands in only where the entry has no written snippet.
        const [summary] = recordsIn(entry.summaries);
        return pickString(entry, "snippet") ?? (summary && pickString(summary, "text"));
      });
    },
  },
  anysearch: {
    path: "/v1/search",
    question: (query) => ({ query }),
    read({ code, data }) {
      // Stricter than the check for bocha: a reply without a code is refused too.
      if (code !== 0) return [];
      return foundPages(recordOf(data)?.results, "title", (entry) => pickString(entry, "snippet", "content"));
    },
  },
} satisfies Record<string, SearchService>;

export type SearchServiceId = keyof typeof SEARCH_SERVICES;

export function createServiceAdapter(
  id: SearchServiceId,
  apiKey: string | undefined,
  { addresses, fetchEngine }: { addresses: OutsideAddresses; fetchEngine: EngineFetch },
): EngineAdapter {
  // The functions are taken off their object here, so neither may rely on "this".
  const { path, question, read }: SearchService = SEARCH_SERVICES[id];
  const url = addresses[id] + path;
  return {
    id,
    hosts: [hostOf(url)],
    async search(query, signal) {
      // Without a key the spread adds nothing, and the request goes out with no authorization
      // header at all.
      const headers = { "content-type": "application/json", ...(apiKey && { authorization: `Bearer ${apiKey}` }) };
      const request = { method: "POST", headers, body: JSON.stringify(question(query)) };
      const reply = await fetchEngine(url, request, { signal });
      assertAnswered(reply, url);
      const fields = parseReply(reply.text);
      return hitsOrFailure(fields ? read(fields) : [], query);
    },
  };
}
