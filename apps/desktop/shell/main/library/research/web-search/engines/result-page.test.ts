/*
 * Runs small handmade pages through the job that reads search results, once per engine, and
 * compares what comes out. Going through the job rather than the single readers also covers the
 * choice of reader and the parsing. Each test ends with a page that is a robot check.
 */
import { expect, it } from "vitest";
import { type PageToRead, resultPageJob } from "./result-page";

/**
 * The job answers as a stream, of which the first item is taken; returning from the loop also
 * closes the generator.
 */
async function read(engine: PageToRead["engine"], html: string) {
  for await (const page of resultPageJob.answers({ engine, html })) return page;
  return undefined;
}

it("reads a page of Bing's", async () => {
  // Of the four entries two survive. The advertisement lacks the exact class b_algo, and the last
  // link has neither text nor a label. The others cover a title broken over lines, an escaped "&",
  // an icon to be removed, and the fallbacks for title and snippet.
  const html = `<div><ol id="b_results">
    <li class="b_ad b_algo_ad"><h2><a href="https://ad.example">广告</a></h2></li>
    <li class="b_algo"><h2><a href="https://a.example/?x=1&amp;y=2">雾江
      <strong>灯谱</strong></a></h2>
      <div class="b_caption"><p><span class="algoSlug_icon">网页</span>一人 一灯。</p></div></li>
    <li class="b_algo"><h2><a href="https://b.example" aria-label="没有字的链接"></a></h2><p>段落</p></li>
    <li class="b_algo"><h2><a href="https://c.example"></a></h2></li>
  </ol></div>`;
  expect(await read("bing", html)).toEqual({
    isBlocked: false,
    hits: [
      { title: "雾江 灯谱", url: "https://a.example/?x=1&y=2", snippet: "一人 一灯。" },
      { title: "没有字的链接", url: "https://b.example", snippet: "段落" },
    ],
  });
  // Hits and a captcha together still count as blocked.
  expect(await read("bing", `${html}<div class="captcha"></div>`)).toMatchObject({ isBlocked: true });
  expect(await read("bing", "<p>Enter the characters you see</p>")).toEqual({ isBlocked: true, hits: [] });
});

it("reads a page of Baidu's without what was paid for", async () => {
  const result = (attributes: string, inside: string) =>
    `<div class="result c-container new-pmd" ${attributes}>${inside}</div>`;
  const link = (name: string) => `<h3><a href="https://www.baidu.com/link?url=${name}">${name}</a></h3>`;
  // Three blocks are paid for, each marked in another way. The last block has no heading, so its
  // first link with an href is used, not the one before it without an address.
  const html = `<div id="content_left">
    ${result("", `${link("灯谱")}<div class="content-right_8Zs40">摘要</div>`)}
    ${result("data-tuiguang", link("广告一"))}
    ${result(`data-click='{"tuiguang":1}'`, link("广告二"))}
    ${result("", `${link("广告三")}<span class="ec-tuiguang">广告</span>`)}
    <div class="c-container new-pmd"><a>无址</a><a href="https://b.example">百科</a><div class="c-abstract">词条</div></div>
  </div>`;
  expect(await read("baidu", html)).toEqual({
    isBlocked: false,
    hits: [
      { title: "灯谱", url: "https://www.baidu.com/link?url=灯谱", snippet: "摘要" },
      { title: "百科", url: "https://b.example", snippet: "词条" },
    ],
  });
  expect(await read("baidu", "<title>百度安全验证</title>")).toEqual({ isBlocked: true, hits: [] });
});

it("reads a page of DuckDuckGo's, with the addresses that its links lead to", async () => {
  const result = (href: string) =>
    `<div class="links_main result__body"><h2><a href="${href}">灯</a></h2><a class="result__snippet">亮</a></div>`;
  const wrapped = "//duckduckgo.com/l/?uddg=https%3A%2F%2Fa.example%2F%3Fq%3D%E7%81%AF&amp;rut=1";
  // These are two of the three bytes of "灯", so decoding fails and the link is expected back
  // unchanged.
  const broken = "//duckduckgo.com/l/?uddg=%E7%81";
  // The last address contains "anomaly" although the page has results, which must not make it look
  // blocked.
  const html = [wrapped, broken, "https://duckduckgo.com/y.js?ad=1", "https://anomaly.example"].map(result).join("");
  const { hits = [], isBlocked } = (await read("ddg", html)) ?? {};
  expect(hits.map(({ url }) => url)).toEqual(["https://a.example/?q=灯", broken, "https://anomaly.example"]);
  expect(hits[0]).toMatchObject({ title: "灯", snippet: "亮" });
  expect(isBlocked).toBe(false);
  expect(await read("ddg", `<script src="Anomaly.js"></script>`)).toEqual({ isBlocked: true, hits: [] });
});
