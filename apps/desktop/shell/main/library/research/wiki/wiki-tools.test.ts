/*
 * Runs the search and read handlers against a local page server, with the real site list, address
 * building and asking in between. The server holds the same `answers` object that the tests fill,
 * so replies can be added after it has started. Keys are the decoded path and query, and an
 * address without a reply gives HTTP 404. Exact addresses as keys mean that a wrong limit or
 * parameter shows up as a failed site.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type PageAnswer, startPageServer } from "../../../../../../../tests/support/page-server";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createHostSpacing } from "../../../../research-network/host-spacing";
import { OUTSIDE_ADDRESSES } from "../outside-addresses";
import { createAskWiki } from "./ask-wiki";
import { wikiSitePresets } from "./wiki-presets";
import { createWikiReadHandler } from "./wiki-read-tool";
import { createWikiSearchHandler } from "./wiki-search-tool";
import { loadWikiSites } from "./wiki-sites";

/**
 * Taken once on loading, in UTC, to match the retrieval date in the output.
 */
const today = new Date().toISOString().slice(0, 10);

let answers: Record<string, PageAnswer>;
let server: Awaited<ReturnType<typeof startPageServer>>;
let search: (params: object) => Promise<{ output: string; metadata?: unknown }>;
let read: (params: object, abort?: AbortSignal) => Promise<{ title: string; output: string; metadata?: unknown }>;

beforeEach(async () => {
  answers = {};
  server = await startPageServer(answers);
  const { origin } = server;
  // One base address ends in a slash and the other does not; both must lead to the same form of
  // request.
  const presets = wikiSitePresets({ ...OUTSIDE_ADDRESSES, moegirl: `${origin}/cn/`, moegirlMirror: `${origin}/uk` });
  // The doubled slash has to be stripped, or no key under "/own/" would be met.
  const own = { id: "own", name: "自建", apiBaseUrl: `${origin}/own//`, searchKind: "fulltext" as const };
  // The second added site takes the id of a built-in one and must be ignored; its name appears in
  // none of the expected texts.
  const wikiSites = () => loadWikiSites(presets, [own, { ...own, id: "moegirl-cn", name: "冒名" }]);
  // Spacing of 0 keeps requests to the one local host from waiting for each other.
  const needs = {
    wikiSites,
    askWiki: createAskWiki(server.netFetch, createHostSpacing(0)),
    log: createRecordedLog().log,
  };
  const call = { projectDir: "", sessionId: "", abort: new AbortController().signal };
  search = async (params) => createWikiSearchHandler(needs)({ ...call, params });
  read = async (params, abort = call.abort) => createWikiReadHandler(needs)({ ...call, abort, params });
});
afterEach(() => server.close());

const opensearch = (query: string, limit = 10) =>
  `/cn/api.php?action=opensearch&search=${query}&limit=${limit}&format=json`;
const fulltext = (site: string, query: string, limit = 10) =>
  `/${site}/api.php?action=query&list=search&srsearch=${query}&srlimit=${limit}&format=json`;
const found = (...entries: object[]) => JSON.stringify({ query: { search: entries } });

it("searches all sites one after the other and lists each entry once", async () => {
  const { origin, visits } = server;
  // The second title has neither a snippet nor a filled address, so its link must be built from
  // the title and its snippet line left out.
  answers[opensearch("李白")] = JSON.stringify(["李白", ["李白", "李白(王者)"], ["诗人"], [`${origin}/a`, ""]]);
  // One entry repeats a title of the first site, one carries markup and nested references, and one
  // has no title and must be dropped.
  answers[fulltext("uk", "李白")] = found(
    { title: "李白", snippet: "又一处" },
    { title: "诗仙/异名", snippet: "<span class='m'>李白</span>\n &amp;lt;号&nbsp;&lt;青莲&gt;" },
    { snippet: "无名" },
  );
  // An error told inside a valid JSON reply has to count as a failure of that site.
  answers[fulltext("own", "李白")] = JSON.stringify({ error: { code: "maxlag", info: "稍后再试" } });
  const { output, metadata } = await search({ query: " 李白 ", site: "auto" });
  expect(output).toBe(
    [
      "「李白」的 wiki 搜索结果（3 条）：",
      `1. **李白**（moegirl-cn）\n   ${origin}/a\n   诗人`,
      `2. **李白(王者)**（moegirl-cn）\n   ${origin}/cn/${encodeURIComponent("李白(王者)")}`,
      `3. **诗仙/异名**（moegirl-uk）\n   ${origin}/uk/${encodeURIComponent("诗仙/异名")}\n   李白 &lt;号 <青莲>`,
      "",
      "自建（own）查询失败：maxlag：稍后再试",
    ].join("\n\n"),
  );
  expect(metadata).toMatchObject({ count: 3, errors: [{ site: "own", error: "maxlag：稍后再试" }] });
  // The order of the visits shows that the sites were asked in their listed order.
  expect(visits).toEqual([opensearch("李白"), fulltext("uk", "李白"), fulltext("own", "李白")]);
});

it("says when a search by the start of titles finds nothing", async () => {
  // The prefix search answers with no titles for each limit used below, in a reply that also lacks
  // the last two lists.
  for (const limit of [1, 10, 3]) answers[opensearch("白", limit)] = '["白", []]';
  answers[fulltext("uk", "白", 1)] = found({ title: "李白" }, { title: "白居易" });
  answers[fulltext("own", "白", 1)] = found();
  // A limit of 0 is raised to 1, so of the two mirror hits one remains.
  const { output } = await search({ query: "白", limit: 0 });
  expect(output).toContain("搜索结果（1 条）");
  expect(output).toMatch(/\n\n\n\n注：官方站（前缀搜索）无命中，以上结果来自镜像站全文搜索。$/);

  // Now the mirror sends no JSON and the added site has no reply for a limit of 3, so both must be
  // named beneath the hint.
  answers[fulltext("uk", "白", 3)] = "<html>";
  const nothing = await search({ query: "白", limit: 3.4 });
  expect(nothing.output.split("\n")).toEqual([
    "未找到与「白」相关的词条。",
    expect.stringMatching(/^提示：官方站仅支持标题前缀搜索/),
    "萌娘百科（镜像站）（moegirl-uk）查询失败：响应不是合法 JSON",
    "自建（own）查询失败：HTTP 404",
  ]);
  expect((await search({ query: "白", site: "moegirl-cn", limit: 25 })).output).toMatch(/^未找到/);
  expect((await search({ query: " " })).output).toMatch(/^搜索参数无效/);
  expect((await search({ query: "白", site: "x" })).output).toMatch(
    /^未知站点「x」。可用站点：moegirl-cn、moegirl-uk、own，或 site='auto'/,
  );
});

it("reads an entry, from another site when its own fails", async () => {
  const { origin } = server;
  const license = { title: "CC", url: "https://cc" };
  answers["/cn/rest.php/v1/page/李白"] = JSON.stringify({
    title: "李白（唐）",
    source: "'''李白'''<!-- 注 -->",
    license,
  });
  // The blanks around the title must be gone before the address is built.
  const direct = await read({ title: " 李白 " });
  const url = `${origin}/cn/rest.php/v1/page/${encodeURIComponent("李白")}`;
  expect(direct.output).toBe(
    `# 李白（唐）\n\n'''李白'''\n\n---\n来源: ${url}\n许可: CC（https://cc）\n检索日期: ${today}`,
  );
  // Three quote marks, two characters and three quote marks make 8; the comment in the source is
  // not counted.
  expect(direct.metadata).toMatchObject({ via: "rest", chars: 8, truncated: false, license });

  answers["/cn/rest.php/v1/page/杜甫"] = 503;
  // One character above the limit of 16000, the shortest text that is cut.
  const parsed = { title: "杜甫", wikitext: { "*": "诗".repeat(16_001) } };
  answers["/uk/api.php?action=parse&page=杜甫&prop=wikitext&format=json"] = JSON.stringify({ parse: parsed });
  const { output, metadata } = await read({ title: "杜甫" });
  expect(output).toMatch(/诗…\n\n\[已截断，全文：.*action=parse.*\]\n\n---\n来源: .*\n许可: CC BY-NC-SA 3\.0（https:/);
  expect(output).toMatch(/\n备注: 主站读取失败，已降级镜像站（萌娘百科（镜像站））api\.php 解析。$/);
  expect(metadata).toMatchObject({ via: "mirror-parse", site: "moegirl-uk", truncated: true });

  // The mirror is now the wanted site and is asked by REST, for which there is no reply. The
  // official site then steps in, and the remark names it as the spare one.
  const second = await read({ title: "李白", site: "moegirl-uk" });
  expect(second.output).toMatch(/\n备注: 主站读取失败，已降级备用站（萌娘百科（官方站））。$/);
});

it("says why no site gave the entry", async () => {
  // Valid JSON without a source, so the reply is strange rather than unreadable.
  answers["/cn/rest.php/v1/page/无"] = "{}";
  const { title, output } = await read({ title: "无" });
  expect(title).toBe("wiki_read: 无");
  expect(output.split("\n").slice(0, 4)).toEqual([
    "词条「无」读取失败：",
    "- 萌娘百科（官方站）：响应格式异常",
    "- 萌娘百科（镜像站）：HTTP 404",
    "- 自建：HTTP 404",
  ]);
  // The signal is stopped beforehand, so no site is asked and the answer speaks of cancelling, not
  // of failing.
  expect((await read({ title: "无" }, AbortSignal.abort())).output).toBe("词条「无」读取已取消。");
  // "auto" has a meaning for the search alone; reading needs the id of a site.
  expect((await read({ title: "无", site: "auto" })).output).toBe(
    "未知站点「auto」。可用站点：moegirl-cn、moegirl-uk、own。",
  );
  expect((await read({})).output).toMatch(/^参数无效/);

  // The first reading of the clock is the start and the second the check before the first site.
  // From then on it shows 30001, one millisecond over the budget, so the second site is not tried.
  const clock = vi.spyOn(Date, "now").mockReturnValueOnce(0).mockReturnValueOnce(0).mockReturnValue(30_001);
  expect((await read({ title: "无" })).output).toContain(
    "响应格式异常\n- 降级总预算耗尽（30000ms），剩余站点未尝试。\n",
  );
  clock.mockRestore();
});
