/*
 * Puts the web search together and runs it. Each search reads the settings, looks for a local
 * instance if they want that, builds the engines from both and hands them to the chain, which
 * tries them. The recent results and the spacing of hosts are made once and shared by all searches
 * of one `createWebSearch`, so a second call of it would share neither.
 */
import { createHostSpacing } from "../../../../research-network/host-spacing";
import { createRecentResults } from "../../../../research-network/recent-results";
import type { NetFetch } from "../../../../research-network/research-fetch";
import type { TextThreads } from "../../../ground/text-thread/text-threads";
import type { OutsideAddresses } from "../outside-addresses";
import { buildEngineAdapters } from "./engine-order";
import { createEngineFetch, EngineUnavailableError } from "./engines/engine";
import { type PageToRead, resultPageJob } from "./engines/result-page";
import type { LocalInstance } from "./local-instance";
import { type ChainOutcome, createSearchChain } from "./search-chain";
import type { SearchSettings } from "./search-settings";

/** A hostile page of two megabytes can take minutes. */
const PAGE_READING_LIMIT_MS = 5000;

export interface WebSearchNeeds {
  searchSettings: Pick<SearchSettings, "readConfigToSearch">;
  localInstance: Pick<LocalInstance, "probeSearxngLocalhost">;
  addresses: OutsideAddresses;
  netFetch: NetFetch;
  textThreads: Pick<TextThreads, "run">;
}

export interface WebSearchOutcome {
  outcome: ChainOutcome;
  /** The engines of this search, in their order. */
  engines: string[];
}

/** Searches the web by the author's settings. An engine that fails is part of the outcome. */
export type RunWebSearch = (query: string, signal?: AbortSignal) => Promise<WebSearchOutcome>;

export function createWebSearch(needs: WebSearchNeeds): RunWebSearch {
  const { searchSettings, localInstance, addresses, netFetch, textThreads } = needs;
  const runSearchChain = createSearchChain({ recent: createRecentResults(), spacing: createHostSpacing() });
  const engineNeeds = {
    addresses,
    fetchEngine: createEngineFetch(netFetch),
    // A page that cannot be read, or not in time, counts as an engine without results, so the
    // failure belongs to that engine and does not end the search.
    readResultPage: (page: PageToRead) =>
      textThreads.run(resultPageJob, page, PAGE_READING_LIMIT_MS).catch(() => {
        throw new EngineUnavailableError("empty", "结果页结构异常，没有读出结果");
      }),
  };

  return async function runWebSearchCore(query, signal) {
    const config = await searchSettings.readConfigToSearch();
    // With the probe switched off, the address on this computer is not asked at all.
    const hasLocalInstance = config.searxngLocalhostProbe && (await localInstance.probeSearxngLocalhost(signal));
    const adapters = buildEngineAdapters(config, hasLocalInstance, engineNeeds);
    const outcome = await runSearchChain(query, adapters, config.searxngUrls, signal);
    // These are all engines built for the search, also those the chain did not get to.
    return { outcome, engines: adapters.map(({ id }) => id) };
  };
}
