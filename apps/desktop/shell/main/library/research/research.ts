/*
 * Builds the research services once and joins them into the object that tools and settings
 * channels draw on. The settings come first, because the allowlist is made from them, and the
 * origins and the network are made from the allowlist in turn. Searches and page fetches share one
 * netFetch, while page captures go through the hidden browser, which is guarded by the same
 * allowed origins.
 */
import type { BrowsingPartition, CredentialCipher, ProxyChoice } from "@tessary/desktop-host";
import { createAllowedOrigins } from "../../../research-network/allowed-origins";
import { createHostSpacing } from "../../../research-network/host-spacing";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createDocumentReading } from "../document-reading/parse-document";
import { createParserSettings } from "../document-reading/parser-settings";
import { createFetchAllowlist } from "./fetch-allowlist";
import { createNetworkOnDemand } from "./network-on-demand";
import { createFetchOnlinePage } from "./online-sources/fetch-online-page";
import { createOnlineSearch } from "./online-sources/search-online-sources";
import { OUTSIDE_ADDRESSES, type OutsideAddresses } from "./outside-addresses";
import { createPageCapture } from "./page-capture/capture-page";
import { createFetchPage } from "./web-pages/fetch-page";
import { createHtmlToMarkdown } from "./web-pages/page-text";
import { createLocalInstance } from "./web-search/local-instance";
import { createSearchSettings } from "./web-search/search-settings";
import { createWebSearch } from "./web-search/web-search";
import { createAskWiki } from "./wiki/ask-wiki";
import { wikiSitePresets } from "./wiki/wiki-presets";
import { loadWikiSites } from "./wiki/wiki-sites";

export interface ResearchNeeds {
  home: string;
  credentials: CredentialCipher;
  browser: BrowsingPartition;
  textThreads: TextThreads;
  log: Logger;
  /**
   * Left out, OUTSIDE_ADDRESSES holds. Another set redirects the local search, the web search and
   * the wiki presets.
   */
  addresses?: OutsideAddresses;
}

/**
 * Follows from what createResearch returns, so a member added there can be picked by the needs of
 * tools and channels without a second declaration.
 */
export type Research = ReturnType<typeof createResearch>;

/** What looks things up outside the work, and the ways on which it gets there. */
export function createResearch(needs: ResearchNeeds) {
  const { home, credentials, browser, textThreads, log, addresses = OUTSIDE_ADDRESSES } = needs;
  const searchSettings = createSearchSettings({ home, credentials, log });
  const parserSettings = createParserSettings(home);
  // A function, not a list: whoever needs the list calls it at the time of use. It goes to the
  // allowed origins here and to the tools by way of pages.
  const researchFetchAllowlist = createFetchAllowlist({ searchSettings, parserSettings });
  const allowedOrigins = createAllowedOrigins(researchFetchAllowlist);
  const network = createNetworkOnDemand(allowedOrigins, log);
  const { netFetch } = network;
  const localInstance = createLocalInstance(addresses.localSearch, netFetch);
  const runWebSearchCore = createWebSearch({ searchSettings, localInstance, addresses, netFetch, textThreads });
  // Kept as a group because it is used twice: as members of the result and as the needs of
  // fetchOnlinePageAsMarkdown.
  const pages = {
    netFetchPage: createFetchPage(netFetch),
    htmlToMarkdown: createHtmlToMarkdown(textThreads),
    researchFetchAllowlist,
  };
  const wikiPresets = wikiSitePresets(addresses);
  // The presets are fixed, but the overrides are read again at each call of wikiSites, so saved
  // changes hold without a restart. There is one host spacing for one askWiki, which the wiki
  // tools and the online search share.
  const wikis = {
    wikiSites: () => loadWikiSites(wikiPresets, searchSettings.readSearchConfig().wikiSitesOverrides),
    askWiki: createAskWiki(netFetch, createHostSpacing()),
  };
  // The two must come from the same call, since they share the set of running captures. Only
  // captureRenderedPage is returned below; noteRefusedRedirect goes to the browser's guard.
  const { captureRenderedPage, noteRefusedRedirect } = createPageCapture(browser);

  return {
    searchSettings,
    parserSettings,
    netFetch,
    localInstance,
    ...createDocumentReading({ parserSettings, netFetch, textThreads, log }),
    runWebSearchCore,
    ...pages,
    wikiPresets,
    ...wikis,
    captureRenderedPage,
    searchOnlineSourcesCore: createOnlineSearch({ ...wikis, runWebSearchCore, log }),
    fetchOnlinePageAsMarkdown: createFetchOnlinePage(pages),

    /** One proxy for the hidden browser and for all other requests. */
    async setProxy(proxy: ProxyChoice): Promise<void> {
      // Both changes start together. If one fails, this rejects at once, while the other still
      // runs to its end.
      await Promise.all([browser.setProxy(proxy), network.setProxy(proxy)]);
    },

    // Links the guard to the captures: the reason for a refused redirect reaches the running
    // capture of that address, which then reports it instead of the browser's own error.
    guardBrowser: () =>
      browser.guard((request) => allowedOrigins.mayBrowse(request, noteRefusedRedirect), allowedOrigins.isConfigured),
  };
}
