/*
 * Holds the list of known wikis and builds the addresses they are asked at. The address builders
 * put their own slash after the base, so they rely on sites that went through the loading step,
 * which strips trailing slashes.
 */
import type { WikiSiteOverride } from "@tessary/shared-contracts";
import { urlOrigin } from "../../../../research-network/public-address";

export type WikiSite = WikiSiteOverride;

/** The built-in sites, then the author's own. An id that is taken stays with its first site. */
export function loadWikiSites(presets: readonly WikiSite[], added: readonly WikiSite[] = []): WikiSite[] {
  const sites = new Map<string, WikiSite>();
  // A base address ending in "/own//" is kept as "/own". An added site with the id of a built-in
  // one is dropped, so it cannot take its place.
  for (const site of [...presets, ...added])
    if (!sites.has(site.id)) sites.set(site.id, { ...site, apiBaseUrl: site.apiBaseUrl.replace(/\/+$/, "") });
  return [...sites.values()];
}

/** Whatever network a site lies in, its own addresses may be asked. */
export const wikiOutboundAllowlist = (sites: readonly WikiSite[]): string[] =>
  sites.map(({ apiBaseUrl }) => apiBaseUrl).flatMap((url) => (URL.canParse(url) ? [urlOrigin(new URL(url))] : []));

export const knownSiteList = (sites: readonly WikiSite[]): string => sites.map(({ id }) => id).join("、");

/**
 * Encoding the whole title turns a slash in it into %2F, which keeps "诗仙/异名" one path segment.
 */
export const articleUrl = ({ apiBaseUrl }: WikiSite, title: string): string =>
  `${apiBaseUrl}/${encodeURIComponent(title)}`;

export const restPageUrl = ({ apiBaseUrl }: WikiSite, title: string): string =>
  `${apiBaseUrl}/rest.php/v1/page/${encodeURIComponent(title)}`;

export const parsePageUrl = ({ apiBaseUrl }: WikiSite, title: string): string =>
  `${apiBaseUrl}/api.php?action=parse&page=${encodeURIComponent(title)}&prop=wikitext&format=json`;

/**
 * A site of any kind but "fulltext" is searched by title.
 */
export function searchUrl({ apiBaseUrl, searchKind }: WikiSite, query: string, limit: number): string {
  const text = encodeURIComponent(query);
  return searchKind === "fulltext"
    ? `${apiBaseUrl}/api.php?action=query&list=search&srsearch=${text}&srlimit=${limit}&format=json`
    : `${apiBaseUrl}/api.php?action=opensearch&search=${text}&limit=${limit}&format=json`;
}
