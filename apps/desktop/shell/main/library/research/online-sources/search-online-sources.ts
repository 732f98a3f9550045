/*
 * Asks the configured wikis and the web search at the same time and merges their hits into one
 * list without repeated addresses. A part that fails is logged and the hits of the other still
 * count. The hosts of the wikis also serve to mark web hits that lie on one of them.
 */
import { errorMessage, type OnlineSourceHit } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { wantedCount } from "../../../ground/wanted-count";
import { hostOf } from "../web-search/engines/engine";
import type { RunWebSearch } from "../web-search/web-search";
import { MOST_HITS, runWikiSiteSearches } from "../wiki/search-sites";
import type { WikiToolNeeds } from "../wiki/wiki-search-tool";
import { wikiOutboundAllowlist } from "../wiki/wiki-sites";

const HIT_LIMITS = { usual: 20, most: 50 };

export interface OnlineSearchNeeds extends WikiToolNeeds {
  runWebSearchCore: RunWebSearch;
  log: Logger;
}

/** Rejects only when nothing was found because no search engine answered. `limit` is brought into its bounds. */
export type SearchOnlineSources = (query: string, limit?: number) => Promise<OnlineSourceHit[]>;

/** For the author. What went wrong with the engines stands in the log. */
const UNANSWERED = "没有一个搜索引擎给出回答。请检查网络，或在设置「研究与视觉」里换一个";

/** Pages that the author could add to the materials, those of wikis first. */
export function createOnlineSearch({
  runWebSearchCore,
  wikiSites,
  askWiki,
  log,
}: OnlineSearchNeeds): SearchOnlineSources {
  return async function searchOnlineSourcesCore(givenQuery, givenLimit) {
    const query = givenQuery.trim();
    // A blank query ends here, before a wiki or an engine is asked.
    if (!query) return [];
    const limit = wantedCount(givenLimit, HIT_LIMITS);

    const sites = wikiSites();
    const wikiHosts = new Set(sites.map(({ apiBaseUrl }) => hostOf(apiBaseUrl)));
    const searchWikis = async (): Promise<OnlineSourceHit[]> => {
      const allowlist = wikiOutboundAllowlist(sites);
      const searches = await runWikiSiteSearches(askWiki, { sites, query, limit: MOST_HITS, allowlist });
      const hits = searches.flatMap((search) => search.hits);
      // The site's id moves into the source, so a hit of site "w" gets "wiki:w".
      return hits.map(({ site, ...hit }) => ({ ...hit, source: `wiki:${site}`, categoryHint: "community-wiki" }));
    };
    const searchWeb = async (): Promise<OnlineSourceHit[]> => {
      const { outcome } = await runWebSearchCore(query);
      const [failure] = outcome.failures;
      // An engine that has answered, if only with nothing, speaks for the whole web.
      const isUnanswered = !outcome.engine && outcome.failures.every(({ reason }) => reason !== "empty");
      // `every` is true for an empty list, so the test of `failure` keeps a search without any
      // failures from being taken for an unanswered one.
      if (failure && isUnanswered) throw new Error(failure.detail);
      return outcome.hits.map(({ title, url, snippet }) => ({
        title,
        url,
        snippet,
        source: "web",
        ...(wikiHosts.has(hostOf(url)) && { categoryHint: "community-wiki" }),
      }));
    };
    const [wikis, web] = await Promise.allSettled([searchWikis(), searchWeb()]);

    const byUrl = new Map<string, OnlineSourceHit>();
    // Wikis come first, so for an address found by both the wiki's entry is kept and the web's is
    // dropped.
    for (const part of [wikis, web]) {
      if (part.status === "rejected") {
        log.warn({ err: errorMessage(part.reason), query }, "online sources: a part of the search failed");
        continue;
      }
      for (const hit of part.value) if (!byUrl.has(hit.url)) byUrl.set(hit.url, hit);
    }
    // Failed wikis alone do not reject: if the web search answered with nothing, the result is an
    // empty list.
    if (byUrl.size === 0 && web.status === "rejected") throw new Error(UNANSWERED);
    // Cut only after merging, so wiki hits fill the limit before web hits do.
    return [...byUrl.values()].slice(0, limit);
  };
}
