/*
 * Answers the model's request for one wiki entry with cleaned, length-limited wikitext and its
 * source. The handler checks the title and the site, puts the wanted site first and the others
 * behind it, and lets them be tried in turn. That attempt ends either in a page, which is laid out
 * as the reply, or in a list of failures, which becomes a refusal. The way a page was got travels
 * with it, because it decides which remark about a fallback the model sees.
 */
import { cutText, isFilledText, recordOf, trimmed } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { ToolHandler, ToolReply } from "../../../workspace/tool-calls/tool-handler";
import { sourceLines } from "../source-lines";
import { STRANGE_REPLY } from "./ask-wiki";
import { cleanWikitext } from "./clean-wikitext";
import { extractParseWikitext, parseRestPage, type WikiPage } from "./wiki-page";
import type { WikiToolNeeds } from "./wiki-search-tool";
import { knownSiteList, parsePageUrl, restPageUrl, type WikiSite, wikiOutboundAllowlist } from "./wiki-sites";

const DEFAULT_SITE_ID = "moegirl-cn";
/**
 * Bounds the whole chain of sites, not a single request.
 */
const TOTAL_BUDGET_MS = 30_000;
const WIKITEXT_CAP = 16_000;

/** The parsing interface does not tell the licence. */
const MOEGIRL_MIRROR_LICENSE = {
  title: "CC BY-NC-SA 3.0",
  url: "https://creativecommons.org/licenses/by-nc-sa/3.0/deed.zh-hans",
};

interface PageRead {
  page: WikiPage;
  site: WikiSite;
  url: string;
  /**
   * Direct from the wanted site, by the parsing interface of a mirror, or by REST from another
   * site.
   */
  via: "rest" | "mirror-parse" | "rest-fallback";
}

/** Asks the other sites when the wanted one fails. Whatever goes wrong is told to the model. */
export function createWikiReadHandler(needs: WikiToolNeeds & { log: Logger }): ToolHandler {
  return async ({ params, abort }) => {
    const given = recordOf(params) ?? {};
    const title = trimmed(given.title);
    if (!title) {
      const output =
        "参数无效，请提供词条标题（title 字符串）。建议先用 wiki_search 拿准确标题——词条名常用全角括号，如「林黛玉（红楼梦）」。";
      return { title: "wiki_read", output, metadata: { title, error: "invalid-params" } };
    }
    const sites = needs.wikiSites();
    const siteId = isFilledText(given.site) ? given.site : DEFAULT_SITE_ID;
    const refusal = (output: string, error: string): ToolReply => ({
      title: `wiki_read: ${title}`,
      output,
      metadata: { title, site: siteId, error },
    });
    const primary = sites.find(({ id }) => id === siteId);
    if (!primary) return refusal(`未知站点「${siteId}」。可用站点：${knownSiteList(sites)}。`, "unknown-site");

    const read = await readFromFirst([primary, ...sites.filter((site) => site !== primary)], title, abort, needs);
    // An array holds failures, anything else is a page. A page that arrived is handed out even
    // when the call was stopped meanwhile.
    if (!Array.isArray(read)) return buildReadSuccess(title, read);
    // Comes before the log entry, so a cancelled read is not logged as a failure of all sources.
    if (abort.aborted) return refusal(`词条「${title}」读取已取消。`, "aborted");
    needs.log.warn({ title, failures: read }, "wiki_read: all sources failed");
    const output = [
      `词条「${title}」读取失败：`,
      ...read.map((failure) => `- ${failure}`),
      "可先用 wiki_search 确认准确标题（词条名常用全角括号），或稍后重试。",
    ].join("\n");
    return refusal(output, read.join("；"));
  };
}

/** The page from the first site that gives it, or why none did. */
async function readFromFirst(
  sites: readonly WikiSite[],
  title: string,
  signal: AbortSignal,
  { askWiki, log }: WikiToolNeeds & { log: Logger },
): Promise<PageRead | string[]> {
  // Covers the whole chain, so the same list serves whichever site is asked.
  const allowlist = wikiOutboundAllowlist(sites);
  const start = Date.now();
  const failures: string[] = [];
  for (const [index, site] of sites.entries()) {
    if (signal.aborted) break;
    // Checked between sites, so a request under way is not cut short by it. After exactly 30000 ms
    // the next site is still asked, after 30001 ms it is not.
    if (Date.now() - start > TOTAL_BUDGET_MS) {
      failures.push(`降级总预算耗尽（${TOTAL_BUDGET_MS}ms），剩余站点未尝试。`);
      break;
    }
    // The parsing interface is used for a mirror that stands in for another site. A mirror that
    // was itself asked for has index 0 and is read by REST like the rest.
    const isParsed = index > 0 && site.fulltextOnMirror === true;
    const url = isParsed ? parsePageUrl(site, title) : restPageUrl(site, title);
    const reply = await askWiki(url, allowlist, signal);
    const page = "json" in reply ? (isParsed ? extractParseWikitext : parseRestPage)(reply.json) : undefined;
    if (page && isParsed) return { page: { ...page, license: MOEGIRL_MIRROR_LICENSE }, site, url, via: "mirror-parse" };
    if (page) return { page, site, url, via: index === 0 ? "rest" : "rest-fallback" };
    // A reply may be valid JSON and still hold no wikitext, such as "{}"; it then counts as a
    // strange reply and the next site gets its turn.
    const problem = "problem" in reply ? reply.problem : STRANGE_REPLY;
    if (index === 0) log.warn({ site: site.id, title, err: problem }, "wiki_read: primary source failed");
    failures.push(`${site.name}：${problem}`);
  }
  return failures;
}

/**
 * Keyed by every value of `via`, so a new way of reading does not compile until its remark is
 * settled here.
 */
const FALLBACK_REMARKS: Readonly<Record<PageRead["via"], ((siteName: string) => string) | undefined>> = {
  rest: undefined,
  "mirror-parse": (name) => `备注: 主站读取失败，已降级镜像站（${name}）api.php 解析。`,
  "rest-fallback": (name) => `备注: 主站读取失败，已降级备用站（${name}）。`,
};

function buildReadSuccess(wantedTitle: string, { page, site, url, via }: PageRead): ToolReply {
  const { license } = page;
  const title = page.title || wantedTitle;
  const cleaned = cleanWikitext(page.wikitext);
  // The limit applies to the cleaned text, so comments and references do not use it up. Below,
  // `chars` counts the text as handed out, with the closing notice if it was cut, while
  // `truncated` compares the length before cutting.
  const text = cutText(cleaned, WIKITEXT_CAP, `…\n\n[已截断，全文：${url}]`);
  // With an empty address the brackets are left out too.
  const terms = license && `许可: ${license.title}${license.url && `（${license.url}）`}`;
  const remark = FALLBACK_REMARKS[via]?.(site.name);
  const lines = [
    `# ${title}`,
    "",
    text,
    "",
    ...sourceLines(url, ...(terms ? [terms] : [])),
    ...(remark ? [remark] : []),
  ];
  return {
    title: `wiki_read: ${cutText(title, 40, "")}`,
    output: lines.join("\n"),
    metadata: {
      title,
      site: site.id,
      url,
      ...(license && { license }),
      chars: text.length,
      truncated: cleaned.length > WIKITEXT_CAP,
      via,
    },
  };
}
