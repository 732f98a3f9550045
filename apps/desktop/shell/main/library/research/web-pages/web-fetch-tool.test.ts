/*
 * Tests web_fetch from its parameters to its finished answer, with a local page server in place of
 * the outside world. The handler, the fetching, the decoding and the conversion are the real ones;
 * only the text thread is left out. Each path of the server stands for one case, such as a
 * redirect, a wrong encoding or a body just over the cap, and the tests pick them by name.
 */
import type { RequestListener } from "node:http";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startPageServer } from "../../../../../../../tests/support/page-server";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createFetchPage, WEB_FETCH_MAX_BYTES } from "./fetch-page";
import { pageTextJob } from "./page-text";
import { createWebFetchHandler } from "./web-fetch-tool";

/**
 * Cut from the UTC time just as sourceLines does it, so the two dates agree.
 */
const today = new Date().toISOString().slice(0, 10);
/**
 * An undefined type sends no content-type header at all.
 */
const send =
  (type: string | undefined, body: string | Uint8Array): RequestListener =>
  (_, response) =>
    response.writeHead(200, type === undefined ? {} : { "content-type": type }).end(body);
/** "长安" */
const GBK = Buffer.from([0xb3, 0xa4, 0xb0, 0xb2]);

let server: Awaited<ReturnType<typeof startPageServer>>;
let origin: string;
beforeAll(async () => {
  // The list items of /page are left unclosed, and its nav, script, template and svg must all
  // vanish from the Markdown. /gbk-page names its encoding only within the page, while /utf8
  // declares GBK but sends UTF-8.
  server = await startPageServer({
    "/page": `<h1>长安</h1><nav>菜单</nav><script>run()</script><template>藏</template><svg><text>图</text></svg>
      <ul><li>东市<li><em>西</em><b>市</b></ul><pre><code>一\n二</code></pre>`,
    "/moved": (_, response) => response.writeHead(302, { location: "/text" }).end(),
    "/router": (_, response) => response.writeHead(302, { location: "http://192.168.1.1/" }).end(),
    "/text": send("Text/Plain", "长安十二时辰"),
    "/undeclared": send(undefined, "长安"),
    "/gbk": send("text/plain; charset=gbk", GBK),
    "/gbk-page": send("TEXT/HTML", Buffer.concat([Buffer.from('<meta charset="gb2312"><p>'), GBK])),
    "/utf8": send("text/plain; charset=gbk", "长安"),
    "/unknown": send("text/plain; charset=klingon", GBK),
    "/full": send("text/plain", Buffer.alloc(WEB_FETCH_MAX_BYTES, "a")),
    "/over": send("text/plain", Buffer.alloc(WEB_FETCH_MAX_BYTES + 1, "a")),
    "/pdf": send("application/pdf", "%PDF"),
    "/picture": send("image/png", "PNG"),
    "/sound": send("audio/mpeg", "ID3"),
  });
  origin = server.origin;
});
afterAll(() => server.close());

/**
 * Makes a new handler for each call, with a signal that never aborts unless the test brings its
 * own.
 */
async function fetchPage(params: Record<string, unknown>, abort = new AbortController().signal) {
  const handler = createWebFetchHandler({
    netFetchPage: createFetchPage(server.netFetch),
    // Runs the job right here, without a thread or time limit. It yields once, so the first answer
    // is the whole text, and the empty string only serves a job that yields nothing.
    async htmlToMarkdown(html) {
      for await (const markdown of pageTextJob.answers(html)) return markdown;
      return "";
    },
    // The page server lies on the loopback address, which is not public and would be refused
    // without this entry. The private addresses used further down are not listed and stay refused.
    researchFetchAllowlist: () => ["127.0.0.1"],
    log: createRecordedLog().log,
  });
  return handler({ params, projectDir: "", sessionId: "", abort });
}

it("hands a page on as Markdown, with where it came from", async () => {
  const url = `${origin}/page`;
  // The converter puts three spaces behind a bullet. The closing mark of the emphasis and the
  // opening one of the bold text meet as three asterisks.
  const text = "# 长安\n\n-   东市\n-   *西***市**\n\n```\n一\n二\n```";
  // The blanks around the address must be gone from the title, the source line and the metadata.
  expect(await fetchPage({ url: ` ${url} ` })).toEqual({
    title: `web_fetch: ${url}`,
    output: `${text}\n\n---\n来源: ${url}\n检索日期: ${today}`,
    metadata: {
      url,
      finalUrl: url,
      redirected: false,
      kind: "html",
      contentType: "text/html; charset=utf-8",
      chars: text.length,
      truncated: false,
    },
  });

  // 2.6 is rounded to 3, so three of the six characters stay. The source line names the address
  // that was reached, and the redirect stands as a remark between it and the date.
  const moved = await fetchPage({ url: `${origin}/moved`, maxChars: 2.6 });
  expect(moved.output).toBe(
    `长安十…\n\n[已截断，原文 6 字符，仅保留前 3]\n\n---\n来源: ${origin}/text\n重定向: ${origin}/moved → ${origin}/text\n检索日期: ${today}`,
  );
  expect(moved.metadata).toMatchObject({ redirected: true, truncated: true });
});

it("reads a page in the encoding that it really has", async () => {
  // The encoding comes from the header, from the meta tag, and in the last case from the bytes:
  // they are valid UTF-8, which outweighs the declared GBK.
  for (const path of ["/gbk", "/gbk-page", "/utf8"])
    expect((await fetchPage({ url: origin + path })).output).toMatch(/^长安\n/);
  // No decoder knows this name, so the bytes are read as UTF-8 after all. The first one, 0xB3,
  // cannot start a character there and becomes the replacement character.
  expect((await fetchPage({ url: `${origin}/unknown` })).output).toMatch(/^\uFFFD/);
  expect((await fetchPage({ url: `${origin}/undeclared` })).output).toContain(
    "备注: 响应未声明 Content-Type，已按纯文本返回。",
  );
});

it("keeps to the bounds for what it reads and shows", async () => {
  // The page holds nothing but the letter a, so the place of the ellipsis is the number of
  // characters kept.
  const shown = async (maxChars: unknown) => {
    const { output } = await fetchPage({ url: `${origin}/full`, maxChars });
    return output.indexOf("…");
  };
  // 0 is raised to 1 and 50000 lowered to 32000. The string "100" is not taken for a number and
  // gets the default of 16000, as does a missing value.
  expect(await Promise.all([0, 50_000, "100", undefined].map(shown))).toEqual([1, 32_000, 16_000, 16_000]);
  // One byte more than /full, which was read without complaint above.
  expect(await fetchPage({ url: `${origin}/over` })).toMatchObject({
    output: expect.stringMatching(/^页面过大（原始响应超过 2097152 字节下载上限）/),
    metadata: { error: "body-too-large" },
  });
});

it("tells the model what to try instead", async () => {
  const cases: [url: string, output: RegExp, metadata: object][] = [
    ["  ", /^参数无效/, { error: "invalid-params" }],
    [`${origin}/none`, /^抓取失败：HTTP 404（http.*\/none）。/, { status: 404, error: "HTTP 404" }],
    [`${origin}/pdf`, /^该 URL 返回 PDF 文档（application\/pdf）.*parse_document/, { kind: "pdf" }],
    [`${origin}/picture`, /^该 URL 返回图片（image\/png）.*analyze_image/, { kind: "image" }],
    [`${origin}/sound`, /^不支持的响应类型：audio\/mpeg。/, { kind: "other" }],
    [`${origin}/router`, /^抓取失败：.*192\.168\.1\.1 是私网/, {}],
    ["http://10.0.0.1/", /^目标 IP 10\.0\.0\.1 .*\n（安全策略：/, { blocked: true, blockReason: "private-ip" }],
    ["file:///etc/passwd", /^非 http\/https 协议已拦截/, { blocked: true, blockReason: "scheme" }],
  ];
  for (const [url, output, metadata] of cases)
    expect(await fetchPage({ url })).toMatchObject({ output: expect.stringMatching(output), metadata });
  // The signal is aborted before the call, so the answer must say that the request was cancelled
  // before it was sent.
  const stopped = await fetchPage({ url: `${origin}/page` }, AbortSignal.abort());
  expect(stopped.output).toMatch(/^抓取失败：请求在发出前已被取消/);
});
