/*
 * Puts one query to several wikis and brings their replies into one list of hits. The sites are
 * asked in turn, and each reply is read according to the search kind of its site: parallel lists
 * for a search by title, records for a full-text one. A reply that tells a problem becomes an
 * empty hit list with its reason, so the other sites still count. Merging runs afterwards on these
 * results, and there the order of the sites decides whose hit is kept.
 */
import { isFilledText, recordOf, recordsIn } from "@tessary/shared-contracts";
import type { AskWiki } from "./ask-wiki";
import { withoutSpans } from "./clean-wikitext";
import { articleUrl, searchUrl, type WikiSite } from "./wiki-sites";

export const MOST_HITS = 10;

export interface WikiHit {
  title: string;
  url: string;
  /** Possibly empty. */
  snippet: string;
  /** The id of the site. */
  site: string;
}

export interface SiteSearch {
  site: WikiSite;
  hits: WikiHit[];
  /** Why the site gave no answer. */
  problem?: string;
}

export interface WikiQuery {
  sites: readonly WikiSite[];
  query: string;
  /** For each site. */
  limit: number;
  allowlist: readonly string[];
  signal?: AbortSignal;
}

/** One site after the other. Those not yet asked when the search is stopped are left out. */
export async function runWikiSiteSearches(askWiki: AskWiki, search: WikiQuery): Promise<SiteSearch[]> {
  const { sites, query, limit, allowlist, signal } = search;
  const searches: SiteSearch[] = [];
  for (const site of sites) {
    // Looked at before each request, so the answers gathered until then are still returned.
    if (signal?.aborted) break;
    const reply = await askWiki(searchUrl(site, query, limit), allowlist, signal);
    if ("problem" in reply) searches.push({ site, hits: [], problem: reply.problem });
    else
      searches.push({
        site,
        hits: site.searchKind === "fulltext" ? foundByText(reply, site) : foundByTitle(reply, site),
      });
  }
  return searches;
}

/** An entry that several sites know is listed once. */
export function mergeSearchHits(searches: readonly SiteSearch[]): WikiHit[] {
  const byTitle = new Map<string, WikiHit>();
  // The first hit with a title wins, and the map keeps the order in which titles came in.
  for (const hit of searches.flatMap(({ hits }) => hits)) if (!byTitle.has(hit.title)) byTitle.set(hit.title, hit);
  return [...byTitle.values()];
}

function foundByTitle({ json }: { json: unknown }, site: WikiSite): WikiHit[] {
  if (!Array.isArray(json)) return [];
  // The lists run parallel: titles, snippets and addresses share an index, and the leading query
  // string turns into an unused empty list. A reply of ["白", []] has no third or fourth list, so
  // both default to empty ones.
  const [, titles = [], snippets = [], urls = []] = json.map((list: unknown) =>
    Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [],
  );
  // An empty address counts as a lacking one and is built from the title.
  return titles.map((title, index) => ({
    title,
    url: urls[index] || articleUrl(site, title),
    snippet: cleanSnippet(snippets[index] ?? ""),
    site: site.id,
  }));
}

function foundByText({ json }: { json: unknown }, site: WikiSite): WikiHit[] {
  return recordsIn(recordOf(recordOf(json)?.query)?.search).flatMap(({ title, snippet }) => {
    if (!isFilledText(title)) return [];
    const text = typeof snippet === "string" ? cleanSnippet(snippet) : "";
    return [{ title, url: articleUrl(site, title), snippet: text, site: site.id }];
  });
}

/** The ampersand comes last, or "&amp;lt;" would turn into a bracket. */
const CHARACTER_REFERENCES = [
  ["&nbsp;", " "],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&#39;", "'"],
  ["&amp;", "&"],
] as const;

function cleanSnippet(html: string): string {
  // Tags go before the references are resolved; the other way round "&lt;青莲&gt;" would become a
  // tag and vanish.
  let text = withoutSpans(html, "<", ">");
  for (const [reference, character] of CHARACTER_REFERENCES) text = text.replaceAll(reference, character);
  return text.replace(/\s+/g, " ").trim();
}
