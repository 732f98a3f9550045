/*
 * Answers the model's search with a numbered list of wiki entries. The parameters are first made
 * usable, then the sites are chosen, asked one by one and their hits merged. Sites that failed do
 * not spoil the answer: their reasons go below the hits or below the message that nothing was
 * found. Both texts also tell when a search by title prefix came back empty, since that need not
 * mean the entry is missing.
 */
import { cutText, isFilledText, recordOf, trimmed } from "@tessary/shared-contracts";
import { wantedCount } from "../../../ground/wanted-count";
import type { ToolHandler } from "../../../workspace/tool-calls/tool-handler";
import type { AskWiki } from "./ask-wiki";
import { MOST_HITS, mergeSearchHits, runWikiSiteSearches, type WikiHit } from "./search-sites";
import { knownSiteList, type WikiSite, wikiOutboundAllowlist } from "./wiki-sites";

export interface WikiToolNeeds {
  /** Read anew for each call, so that a change of the settings holds at once. */
  wikiSites: () => WikiSite[];
  askWiki: AskWiki;
}

/**
 * Shared by the refusals that come before a site is asked.
 */
const NOTHING = { count: 0, hits: [] };

export function createWikiSearchHandler({ wikiSites, askWiki }: WikiToolNeeds): ToolHandler {
  return async ({ params, abort }) => {
    const { query, site, limit } = coerceSearchParams(params);
    if (!query) {
      const output = "搜索参数无效，请提供搜索词（query 字符串）。";
      return { title: "wiki_search", output, metadata: NOTHING };
    }
    const all = wikiSites();
    const sites = site === "auto" ? all : all.filter(({ id }) => id === site);
    if (sites.length === 0) {
      const output = `未知站点「${site}」。可用站点：${knownSiteList(all)}，或 site='auto'（默认，双站合并去重）。`;
      return { title: "wiki_search", output, metadata: NOTHING };
    }
    const allowlist = wikiOutboundAllowlist(all);
    const searches = await runWikiSiteSearches(askWiki, { sites, query, limit, allowlist, signal: abort });
    // Every site is asked for up to `limit` hits, so the merged list can be longer and is cut
    // again. With a limit of 1, two hits from one mirror end as one.
    const hits = mergeSearchHits(searches).slice(0, limit);
    // Compared with undefined, so a problem with an empty text would still count as a failure.
    const failed = searches.flatMap(({ site, problem }) => (problem === undefined ? [] : [{ site, problem }]));
    const notes = failed.map(({ site, problem }) => `${site.name}（${site.id}）查询失败：${problem}`);
    // A prefix search that failed is no miss; it is already among the notes.
    const prefixMissed = searches.some(
      ({ site, hits, problem }) => site.searchKind === "opensearch" && problem === undefined && hits.length === 0,
    );
    return {
      title: `wiki_search: ${cutText(query, 40, "")}`,
      output: hits.length > 0 ? foundText(query, hits, notes, prefixMissed) : nothingText(query, notes, prefixMissed),
      metadata: {
        count: hits.length,
        hits,
        errors: failed.map(({ site, problem }) => ({ site: site.id, error: problem })),
      },
    };
  };
}

/**
 * Without a usable query the text is empty and the handler refuses. A limit is brought into range
 * instead of being refused: 0 becomes 1 and 3.4 becomes 3.
 */
function coerceSearchParams(params: unknown): { query: string; site: string; limit: number } {
  const { query, site, limit } = recordOf(params) ?? {};
  return {
    query: trimmed(query),
    site: isFilledText(site) ? site : "auto",
    limit: wantedCount(limit, { usual: MOST_HITS, most: MOST_HITS }),
  };
}

function nothingText(query: string, notes: readonly string[], prefixMissed: boolean): string {
  const hint = "提示：官方站仅支持标题前缀搜索——可尝试更短的前缀，或指定 site='moegirl-uk' 用镜像站全文搜索。";
  return [`未找到与「${query}」相关的词条。`, ...(prefixMissed ? [hint] : []), ...notes].join("\n");
}

function foundText(
  query: string,
  hits: readonly WikiHit[],
  failures: readonly string[],
  prefixMissed: boolean,
): string {
  const notes = [...failures, ...(prefixMissed ? ["注：官方站（前缀搜索）无命中，以上结果来自镜像站全文搜索。"] : [])];
  const blocks = hits.map(({ title, url, snippet, site }, index) =>
    [`${index + 1}. **${title}**（${site}）`, `   ${url}`, ...(snippet ? [`   ${snippet}`] : [])].join("\n"),
  );
  // The blocks are joined by blank lines, so the empty entry sets the notes four line breaks below
  // the last hit. The notes themselves stand on consecutive lines.
  return [
    `「${query}」的 wiki 搜索结果（${hits.length} 条）：`,
    ...blocks,
    ...(notes.length > 0 ? ["", notes.join("\n")] : []),
  ].join("\n\n");
}
