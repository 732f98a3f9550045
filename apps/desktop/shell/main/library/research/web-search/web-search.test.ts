import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { SearchConfig } from "@tessary/shared-contracts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createAllowedOrigins } from "../../../../research-network/allowed-origins";
import { createConnections } from "../../../../research-network/connections";
import { createNetFetch } from "../../../../research-network/research-fetch";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { OUTSIDE_ADDRESSES, type OutsideAddresses } from "../outside-addresses";
import { createLocalInstance } from "./local-instance";
import { createWebSearch } from "./web-search";
import { createWebSearchHandler } from "./web-search-tool";

interface Heard {
  path: string;
  method?: string;
  authorization?: string;
  cookie?: string;
  body: string;
}
/** What the engines answer, by the first part of the address; a number is a status. */
let answers: Record<string, string | number | Promise<string>>;
let heard: Heard[];
/**
 * `/bing/search?q=x` is answered with `answers.bing`, and a part without an entry with 404. The
 * request is noted before the answer is awaited, so a test can see it arrive while a promise still
 * holds the answer back.
 */
const server = createServer(async (request, response) => {
  let body = "";
  for await (const chunk of request) body += chunk;
  const { authorization, cookie } = request.headers;
  const path = request.url ?? "";
  heard.push({ path, method: request.method, authorization, cookie, body });
  const answer = await (answers[path.split("/")[1] ?? ""] ?? 404);
  // Two cookies are set, so that a test can tell which of them comes back with the search.
  if (path === "/baidu/") response.setHeader("set-cookie", ["a=1; Path=/", "BAIDUID=7; Path=/"]);
  response.writeHead(typeof answer === "number" ? answer : 200).end(String(answer));
});
let origin: string;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
// Closing the server alone would leave open connections to run on, so they are ended as well.
afterAll(() => {
  server.close();
  server.closeAllConnections();
});
beforeEach(() => {
  answers = {};
  heard = [];
});

const bingPage = (...names: string[]) =>
  `<ol id="b_results">${names.map((name) => `<li class="b_algo"><h2><a href="https://${name}">${name}</a></h2></li>`).join("")}</ol>`;

/**
 * Stands in for the text threads: the job runs right here, its first answer counts, and the time
 * limit passed by the caller is ignored.
 */
async function run<Input, Answer>(job: TextJob<Input, Answer>, input: Input): Promise<Answer> {
  for await (const answer of job.answers(input)) return answer;
  throw new Error("no answer");
}

async function prepare(settings: Partial<SearchConfig> = {}) {
  const connections = createConnections({ info: () => undefined });
  await connections.setProxy("direct");
  const netFetch = createNetFetch({ connections, allowedOrigins: createAllowedOrigins(() => ["127.0.0.1"]) });
  const names = Object.keys(OUTSIDE_ADDRESSES) as (keyof OutsideAddresses)[];
  const addresses = { ...OUTSIDE_ADDRESSES };
  for (const name of names) addresses[name] = `${origin}/${name}`;
  addresses.baiduSecurityCheck = origin.replace("127.0.0.1", "localhost");
  // The probe is off unless a test asks for it, otherwise its request would show up in `heard` and
  // upset the counts.
  const config = { searxngLocalhostProbe: false, ...settings };
  const localInstance = createLocalInstance(`${origin}/localSearch`, netFetch);
  const searchSettings = { readConfigToSearch: async () => config };
  const runWebSearchCore = createWebSearch({
    searchSettings,
    localInstance,
    addresses,
    netFetch,
    textThreads: { run },
  });
  const handler = createWebSearchHandler(runWebSearchCore, createRecordedLog().log);
  const search = async (params: unknown, abort = new AbortController().signal) =>
    handler({ params, projectDir: "", sessionId: "", abort });
  return { search, localInstance, config };
}

it("answers with the first engine that finds something, and tells whom it passed over", async () => {
  // `baidu` and `duckDuckGo` have answers here but are not in the engine order, so they are not
  // asked: only two requests are heard.
  answers = { bing: '<div class="captcha">', baidu: 502, duckDuckGo: "" };
  const { search } = await prepare({ engineOrder: ["bing", "anysearch"] });
  // Page 2 comes twice with the same address and counts once, so four results make three hits.
  const found = [1, 2, 2, 3].map((page) => ({ title: `灯${page}`, url: `https://${page}.example`, snippet: "亮" }));
  answers.anysearch = JSON.stringify({ code: 0, data: { results: found } });
  // The query is trimmed to 50 characters and the title keeps 40 of them. A limit of 1.5 gives two
  // hits.
  const { title, output, metadata } = await search({ query: `  ${"灯".repeat(50)} `, limit: 1.5 });
  expect(title).toBe(`web_search: ${"灯".repeat(40)}`);
  const today = new Date().toISOString().slice(0, 10);
  expect(output).toBe(
    `「${"灯".repeat(50)}」的 web 搜索结果（2 条）：\n\n检索日期: ${today}\n\n` +
      "1. **灯1**（anysearch）\n   https://1.example\n   亮\n\n2. **灯2**（anysearch）\n   https://2.example\n   亮\n\n" +
      "注：以下引擎已自动跳过——bing（触发反爬/验证码拦截）。",
  );
  expect(metadata).toMatchObject({ count: 2, engine: "anysearch", fromCache: false, engines: ["bing", "anysearch"] });
  expect(heard.at(-1)).toMatchObject({ path: "/anysearch/v1/search", authorization: undefined });

  // Asked again for more, nobody has to be asked.
  const again = await search({ query: "灯".repeat(50), limit: 25 });
  // The first call handed over two hits, but all three were kept. The two requests heard are still
  // those of the first call.
  expect(again.metadata).toMatchObject({ count: 3, fromCache: true });
  expect(heard.length).toBe(2);
});

it("tells why each engine failed when all do, and asks them anew the next time", async () => {
  // Each engine fails in its own way: by its status, by a page without results, and by a page that
  // blocks the request.
  answers = { bing: 503, baidu: '<div id="content_left">', duckDuckGo: "Anomaly" };
  const { search } = await prepare();
  const { output, metadata } = await search({ query: "灯" });
  expect(output).toBe(
    [
      "「灯」搜索失败——所有搜索引擎均不可用：",
      `- bing（HTTP 状态异常）：HTTP 503：${origin}/bing/search?q=%E7%81%AF`,
      "- baidu（无结果）：「灯」无搜索结果",
      `- ddg（触发反爬/验证码拦截）：DuckDuckGo 返回反爬拦截页：${origin}/duckDuckGo/html/`,
      "建议：检查网络/代理设置后重试；或在设置「研究与视觉」中配置升级层搜索引擎（SearXNG / Tavily / 博查 / AnySearch）。",
    ].join("\n"),
  );
  expect(metadata).toMatchObject({ count: 0, hits: [] });
  // Only one of the two cookies from the start page is sent along, `a=1` is left out.
  expect(heard.find(({ path }) => path.startsWith("/baidu/s"))?.cookie).toBe("BAIDUID=7");
  // A failed search is not kept as a recent result, so the same query reaches `bing` again.
  answers.bing = bingPage("a.example");
  expect((await search({ query: "灯" })).metadata).toMatchObject({ count: 1, fromCache: false });
});

it("says what is missing before anybody is asked", async () => {
  // `tavily` has no key and `nobody` is unknown. `toString` exists on every plain object, so a
  // careless lookup by name would take it for an engine.
  const { search } = await prepare({ engineOrder: ["tavily", "nobody", "toString"] });
  expect(await search({ query: " " })).toMatchObject({
    title: "web_search",
    output: expect.stringContaining("请提供搜索词"),
  });
  expect(await search({ query: "灯" })).toMatchObject({
    output: expect.stringContaining("当前搜索引擎链为空"),
    metadata: { engines: [] },
  });
  expect(heard).toEqual([]);
});

it("asks what the author has set up first, each service in its own words", async () => {
  const bocha = { code: 200, data: { webPages: { value: [{ name: "灯", url: "u", summaries: [{ text: "摘要" }] }] } } };
  // The `tavily` result has a title but no address. It is no hit, so the engine counts as empty
  // and the next one is asked.
  answers = {
    searx1: 502,
    searx2: '{"results":[]}',
    tavily: '{"results":[{"title":"灯"}]}',
    bocha: JSON.stringify(bocha),
  };
  // One address ends in a slash and the other does not, yet both have to lead to a path with a
  // single slash before `search`.
  const searxngUrls = [`${origin}/searx1/`, `${origin}/searx2`];
  const { search } = await prepare({ searxngUrls, tavilyApiKey: "t", bochaApiKey: "b" });
  // `engines` names all six in their order, although `bocha` answers as the third and the last
  // three are not asked.
  expect((await search({ query: "灯 火" })).metadata).toMatchObject({
    engines: ["searxng", "tavily", "bocha", "bing", "baidu", "ddg"],
    hits: [{ title: "灯", url: "u", snippet: "摘要", engine: "bocha" }],
    // One instance that fails says more than another that finds nothing.
    failures: [{ reason: "http", detail: expect.stringContaining("HTTP 502") }, { reason: "empty" }],
  });
  expect(heard).toMatchObject([
    { path: "/searx1/search?q=%E7%81%AF%20%E7%81%AB&format=json" },
    { path: "/searx2/search?q=%E7%81%AF%20%E7%81%AB&format=json" },
    { path: "/tavily/search", authorization: "Bearer t", body: '{"query":"灯 火","max_results":10}' },
    { path: "/bocha/web-search", authorization: "Bearer b", body: '{"query":"灯 火","summary":true,"count":10}' },
  ]);
});

it("lets equal searches share one run, from which each can step back", async () => {
  let answer: (page: string) => void = () => undefined;
  const holdBing = () => {
    answers.bing = new Promise((resolve) => {
      answer = resolve;
    });
  };
  holdBing();
  const { search } = await prepare({ engineOrder: ["bing"] });
  const [first, second] = [new AbortController(), new AbortController()];
  const running = search({ query: "灯" }, first.signal);
  // The others may join only once the request has arrived, so that there is a run under way to
  // share.
  await vi.waitFor(() => expect(heard.length).toBe(1));
  const joined = search({ query: "灯" });
  const leaving = search({ query: "灯" }, second.signal);
  second.abort();
  // Stepping back gives an empty answer at once, although `bing` is still held. The shared run is
  // not stopped by it: no second request is needed until the first asker leaves.
  expect((await leaving).metadata).toMatchObject({ count: 0, failures: [] });

  // The one who asked first stops: the other's search goes on by itself.
  first.abort();
  // The run belonged to the first asker, so its request is broken off and counts as a failure of
  // the engine.
  expect((await running).metadata).toMatchObject({ count: 0, failures: [{ reason: "network" }] });
  await vi.waitFor(() => expect(heard.length).toBe(2));
  const third = search({ query: "灯" });
  // This releases the second request. The third search had joined that run, which is why neither
  // result comes from the recent ones and the count stays at two.
  answer(bingPage("a.example"));
  expect([await joined, await third].map(({ metadata }) => metadata)).toMatchObject([
    { count: 1, fromCache: false },
    { count: 1, fromCache: false },
  ]);
  expect(heard.length).toBe(2);
});

it("finds a search instance on this computer, and remembers that for a while", async () => {
  const { search, localInstance } = await prepare({
    searxngLocalhostProbe: true,
    engineOrder: ["searxng-local", "bing"],
  });
  // `results` is no list here, so whatever answers at this address is not taken for a search
  // instance.
  answers = { bing: bingPage("a.example"), localSearch: '{"results":{}}' };
  expect((await search({ query: "一" })).metadata).toMatchObject({ engines: ["bing"] });
  answers.localSearch = '{"results":[{"title":"灯","url":"u"}]}';
  // The instance would answer properly by now, but the earlier no is still remembered. Each search
  // has its own query, so that no recent result can hide which engines are asked.
  expect((await search({ query: "二" })).metadata).toMatchObject({ engines: ["bing"] });
  localInstance.resetSearxngLocalhostProbe();
  // Stopped by its caller, it says nothing about the instance.
  expect(await localInstance.probeSearxngLocalhost(AbortSignal.abort())).toBe(false);
  // Had the stopped probe been remembered as a no, this search would have gone to `bing`.
  expect((await search({ query: "三" })).metadata).toMatchObject({ engine: "searxng-local" });
  answers.localSearch = 500;
  // The address now answers with an error, so this yes can only be the remembered one.
  expect(await localInstance.probeSearxngLocalhost()).toBe(true);
});
