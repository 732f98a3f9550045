/*
 * Runs the online search, the page import and the file naming against a local page server, with
 * only the web search replaced by a fake. Each test gets its own server and fills `answers` with
 * the pages it needs. `searchWith` and `searchBy` build a search whose wiki lies on that server,
 * while `fetchPage` imports from it.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { type PageAnswer, startPageServer } from "../../../../../../../tests/support/page-server";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createHostSpacing } from "../../../../research-network/host-spacing";
import { createFetchPage } from "../web-pages/fetch-page";
import { pageTextJob } from "../web-pages/page-text";
import type { RunWebSearch } from "../web-search/web-search";
import { createAskWiki } from "../wiki/ask-wiki";
import { createFetchOnlinePage, type FetchOnlinePage } from "./fetch-online-page";
import { onlineFileNameFor, onlineStemForUrl } from "./page-file-name";
import { createOnlineSearch } from "./search-online-sources";

let answers: Record<string, PageAnswer>;
let server: Awaited<ReturnType<typeof startPageServer>>;
let fetchPage: FetchOnlinePage;
beforeEach(async () => {
  // The server is given this very object, so a test can add pages to it after the start. Replacing
  // the object within a test would cut that link.
  answers = {};
  server = await startPageServer(answers);
  fetchPage = createFetchOnlinePage({
    netFetchPage: createFetchPage(server.netFetch),
    // Runs the conversion job directly and takes its first answer. A job that yields nothing
    // counts as empty text.
    async htmlToMarkdown(html) {
      for await (const markdown of pageTextJob.answers(html)) return markdown;
      return "";
    },
    // The pages are served from this computer, and the address check would refuse them without
    // this entry.
    researchFetchAllowlist: () => ["127.0.0.1"],
  });
});
afterEach(() => server.close());

/**
 * Called without addresses, it gives a web search that fails as if offline.
 */
function searchWith(...urls: string[]) {
  const hits = urls.map((url) => ({ title: "网", url, snippet: "", engine: "bing" }));
  return searchBy(async () => {
    if (urls.length === 0) throw new Error("offline");
    return { outcome: { hits, failures: [], fromCache: false }, engines: ["bing"] };
  });
}

function searchBy(runWebSearchCore: RunWebSearch) {
  const apiBaseUrl = `${server.origin}/wiki`;
  return createOnlineSearch({
    runWebSearchCore,
    wikiSites: () => [{ id: "w", name: "维", apiBaseUrl, searchKind: "fulltext" }],
    askWiki: createAskWiki(server.netFetch, createHostSpacing(0)),
    log: createRecordedLog().log,
  });
}

it("offers the entries of wikis before pages of the web, each once", async () => {
  const { origin } = server;
  const path = "/wiki/api.php?action=query&list=search&srsearch=唐&srlimit=10&format=json";
  answers[path] = JSON.stringify({ query: { search: [{ title: "a" }, { title: "b", snippet: "城" }] } });
  // The first address repeats wiki entry "a" and must vanish in its favour. The blog shares the
  // wiki's host and so gets the category hint, which example.com does not.
  const search = searchWith(`${origin}/wiki/a`, `${origin}/blog`, "https://example.com/");
  const wiki = { source: "wiki:w", categoryHint: "community-wiki" };
  const all = [
    { title: "a", url: `${origin}/wiki/a`, snippet: "", ...wiki },
    { title: "b", url: `${origin}/wiki/b`, snippet: "城", ...wiki },
    { title: "网", url: `${origin}/blog`, snippet: "", source: "web", categoryHint: "community-wiki" },
    { title: "网", url: "https://example.com/", snippet: "", source: "web" },
  ];
  expect(await search(" 唐 ")).toStrictEqual(all);
  // A limit of 0 is raised to 1, which leaves the first wiki entry.
  expect(await search("唐", 0)).toStrictEqual(all.slice(0, 1));
  // The web search fails here, yet the two wiki entries are enough for the call to succeed.
  expect(await searchWith()("唐", 80)).toStrictEqual(all.slice(0, 2));
  // Forgets the visits of the searches above, so that the check below shows that a blank query
  // asks nobody.
  server.visits.length = 0;
  expect(await search("  ")).toEqual([]);
  expect(server.visits).toEqual([]);
});

it("fails when nobody has answered, but not when nothing is found", async () => {
  // No wiki answer is set up in this test, so the outcome depends on the web search alone.
  await expect(searchWith()("唐")).rejects.toThrow("没有一个搜索引擎给出回答");
  // The first engine failure is "network" in both cases. A second one that is "empty" counts as an
  // answer, so the search returns an empty list instead of failing.
  const found = (lastReason: "network" | "empty") => {
    const failures = (["network", lastReason] as const).map((reason) => ({ engine: "bing", reason, detail: "断网" }));
    return searchBy(async () => ({ outcome: { hits: [], failures, fromCache: false }, engines: ["bing"] }))("唐");
  };
  await expect(found("network")).rejects.toThrow("没有一个搜索引擎给出回答");
  expect(await found("empty")).toEqual([]);
});

/**
 * Ten characters five times make 50, just enough not to be refused as near empty.
 */
const LONG = "长安城里有十二条街。".repeat(5);

it("takes a page's text and what it says of itself", async () => {
  // The title needs its entities decoded, its white space joined and the site's suffix removed.
  // The empty author gives way to the next tag. The template in the comment and the `<templates>`
  // tag must not be counted as template elements, while the capitalised nested one must be.
  answers["/长安"] = `<head><title> 长安&amp;洛阳\n&nbsp;(唐) - 萌娘百科 万物皆可萌</title>
    <meta content='' name="author"><meta property="article:author" content=" 张&#x4e09; &amp; 李四 ">
    <meta content="2020年春" name="date"></head>
    <body><!-- <template> --><template class="x" id="MOE_SKIN_TEMPLATE_BODYCONTENT"><templates>${LONG}</templates>
    <Template><p>内层</p></Template></template><template>藏</template></body>`;
  const url = `${server.origin}/${encodeURIComponent("长安")}`;
  const page = await fetchPage(url);
  expect(page).toMatchObject({
    ok: true,
    title: "长安&洛阳 (唐)",
    finalUrl: url,
    author: "张三 & 李四",
    originDate: "2020年春",
    truncated: false,
    content: expect.stringContaining(`${LONG}`),
  });
  // Ending here shows that the nested template was unpacked and that "藏", in a template outside
  // the article, was left out.
  expect(page).toMatchObject({ content: expect.stringMatching(/内层$/) });

  // A title made of nothing but the site's suffix is kept. Without a title the last segment of the
  // path serves, and without a segment a fixed name.
  answers["/_百度百科"] = `<title>_百度百科</title>${LONG}`;
  answers["/路/"] = LONG;
  // The id sits on a paragraph, not on a template, so nothing is unpacked. The characters take
  // three bytes each, about 1.2 million in all, so the page stays below the download limit and is
  // cut only as text.
  answers["/"] = `<p id="MOE_SKIN_TEMPLATE_BODYCONTENT">${"字".repeat(400_001)}</p>`;
  expect(await fetchPage(`${server.origin}/_百度百科`)).toMatchObject({ title: "_百度百科", author: null });
  expect(await fetchPage(`${server.origin}/路/`)).toMatchObject({ title: "路" });
  const long = await fetchPage(server.origin);
  expect(long).toMatchObject({ title: "在线材料", truncated: true, originalChars: 400_001 });
});

it("says why a page cannot be imported", async () => {
  answers["/short"] = `<p>${"字".repeat(49)}</p>`;
  answers["/enough"] = `<p>${"字".repeat(50)}</p>`;
  // One byte above the limit of 2097152 bytes.
  answers["/large"] = "a".repeat(2 * 1024 * 1024 + 1);
  answers["/pdf"] = (_, response) => response.writeHead(200, { "content-type": "application/pdf" }).end();
  const cases: [url: string, error: string, message: RegExp][] = [
    ["长安", "bad-url", /^URL 无法解析：长安$/],
    ["ftp://example.com/", "bad-url", /^仅支持 http\/https 地址（收到 ftp:）$/],
    ["http://10.0.0.1/", "fetch-failed", /^目标地址被安全策略拦截：目标 IP/],
    [`${server.origin}/none`, "fetch-failed", /^抓取失败：HTTP 404（http.*none）$/],
    [`${server.origin}/pdf`, "fetch-failed", /^该 URL 返回 application\/pdf 内容/],
    [`${server.origin}/large`, "oversize", /^页面过大/],
    [`${server.origin}/short`, "empty-content", /^抽取后正文近空/],
  ];
  for (const [url, error, message] of cases)
    expect(await fetchPage(url)).toEqual({ ok: false, error, message: expect.stringMatching(message) });
  expect(await fetchPage(`${server.origin}/enough`)).toMatchObject({ ok: true });
});

it("gives one page one file name, however its address is written", () => {
  const stem = onlineStemForUrl("https://example.com/wiki/%E9%95%BF%E5%AE%89");
  expect(stem).toMatch(/^长安-[0-9a-f]{8}$/);
  // Scheme, case of the host, default port, final slash and percent-encoding may differ without
  // changing the stem.
  for (const url of ["http://Example.COM/wiki/长安/", "https://example.com:443/wiki/长安"])
    expect(onlineStemForUrl(url)).toBe(stem);
  // The query belongs to the address, so this is another page with another hash.
  expect(onlineStemForUrl("https://example.com/wiki/长安?a=1")).not.toBe(stem);
  expect(onlineFileNameFor("https://example.com/", 12)).toMatch(/^page-[0-9a-f]{12}\.md$/);
  // A decoded %2F would otherwise split the file name into folders.
  expect(onlineStemForUrl("https://example.com/a%2F..%2Fb")).not.toContain("/");
});
