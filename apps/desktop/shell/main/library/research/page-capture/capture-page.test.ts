/*
 * Renders pages of a local server in a real hidden browser and checks the text, pictures and
 * messages that the render tool's handler returns. Browser and server are shared by all the tests,
 * while each test has its own project folder. The browser's guard reports refused redirects to the
 * page capture through `noteRefusedRedirect`, which lets a result name the address.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "@tessary/desktop-host";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { createBrowsingPartition } from "../../../../../../../packages/desktop-host/src/research/browsing-partition";
import { startPageServer } from "../../../../../../../tests/support/page-server";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { createAllowedOrigins } from "../../../../research-network/allowed-origins";
import { createPageCapture } from "./capture-page";
import { createRenderPageHandler } from "./render-page-tool";

/**
 * The day in UTC, which the tool's output must end with.
 */
const today = new Date().toISOString().slice(0, 10);
const browser = createBrowsingPartition(findBrowser);
const configured = ["127.0.0.1"];
/**
 * Wraps the real function, so windows still open while a test can tell whether one was asked for.
 */
const openHidden = vi.fn(browser.openHidden);
const { captureRenderedPage, noteRefusedRedirect } = createPageCapture({ openHidden });

let server: Awaited<ReturnType<typeof startPageServer>>;
beforeAll(async () => {
  // Four bands of 800px make a page of 3200px, and the colour tells which part a picture shows.
  const bands = ["red", "lime", "blue", "white"].map((color) => `<div style="height:800px;background:${color}"></div>`);
  // The paragraph of "/short" gets its second half 300 ms after its script has run, so the full
  // text proves that the capture waited.
  server = await startPageServer({
    "/short": `<style>.collapsible { display: none }</style><p>长安</p>
      <div class="collapsible" id="folded">折叠</div><details><summary>更多</summary>西市</details>
      <script>
        setTimeout(() => { document.querySelector("p").append("十二时辰"); }, 300);
        addEventListener("scroll", () => {});
      </script>`,
    "/long": `<body style="margin:0">${bands.join("")}</body>`,
    "/empty": "",
    "/abort": (_, response) => response.destroy(),
    "/router": (_, response) => response.writeHead(302, { location: "http://192.168.1.1/admin" }).end(),
  });
  const { mayBrowse } = createAllowedOrigins(() => configured);
  // Set before the first page is opened, since the redirect test relies on this callback to learn
  // which address was refused.
  browser.guard((request) => mayBrowse(request, noteRefusedRedirect));
  await browser.setProxy("direct");
});
afterAll(async () => {
  server.close();
  await browser.dispose();
});

let projectDir: string;
beforeEach(() => {
  projectDir = mkdtempSync(join(tmpdir(), "capture-"));
});
// One test removes the folder itself, and without `force` this call would then throw.
afterEach(() => rmSync(projectDir, { recursive: true, force: true }));

/**
 * `params` is spread after `url`, so a test can replace the address. The default signal never
 * fires, because nothing keeps its controller.
 */
function render(path: string, params: object = {}, abort = new AbortController().signal) {
  const { log } = createRecordedLog();
  const handler = createRenderPageHandler({ captureRenderedPage, researchFetchAllowlist: () => configured, log });
  return handler({ params: { url: server.origin + path, ...params }, projectDir, sessionId: "", abort });
}

it("reads a page after its scripts, with what it hides", async () => {
  const media = join(projectDir, ".brimel/research-media");
  mkdirSync(media, { recursive: true });
  // Fills the folder with 50 files whose times run from 0 to 49 seconds after the epoch, which
  // makes "0" the oldest.
  for (let file = 0; file < 50; file++) {
    writeFileSync(join(media, `${file}`), "");
    utimesSync(join(media, `${file}`), file, file);
  }
  const { output, metadata } = await render("/short", { expandCollapsibles: true });
  expect(output).toMatch(/^长安十二时辰\s+折叠更多西市/);
  const { images } = metadata as { images: string[] };
  expect(images).toEqual([expect.stringMatching(/research-media.render-\d+-[0-9a-f]{8}-0\.png$/)]);
  expect(output).toContain(`\n截图:\n- ${images[0]}\n注: 截图可用 analyze_image`);
  expect(output).toMatch(
    new RegExp(`\n备注: 已注入 CSS 强制展开折叠块后提取/截图。\n---\n来源: .*/short\n检索日期: ${today}$`),
  );
  // The new picture would be the 51st file, so the count stays at 50 only if an old one goes, and
  // that must be the oldest.
  expect(readdirSync(media)).toHaveLength(50);
  expect(readdirSync(media)).not.toContain("0");
});

it("takes three pictures of a long page from the top down", async () => {
  const { output, metadata } = await render("/long", { includeText: false });
  expect(output).toMatch(/^截图:\n/);
  // 3200px in 4 parts are 800px each. Three are taken, so the white band appears in no picture.
  expect(output).toContain("备注: 页面超长（约 3200px，需 4 段），仅截取前 3 段。");
  const { images, chars } = metadata as { images: string[]; chars: number };
  expect(chars).toBe(0);
  // Reads one pixel near the top left corner of each picture. Red, green and blue in turn prove
  // the order from the top down.
  const colors = images.map(async (path) => [
    ...(await sharp(readFileSync(path))
      .extract({ left: 9, top: 9, width: 1, height: 1 })
      .removeAlpha()
      .raw()
      .toBuffer()),
  ]);
  expect(await Promise.all(colors)).toEqual([
    [255, 0, 0],
    [0, 255, 0],
    [0, 0, 255],
  ]);
});

it("gives the text alone when the project went away, and does not bring its folder back", async () => {
  // With the folder gone the picture cannot be stored, but the call must still return its text
  // part.
  rmSync(projectDir, { recursive: true });
  const { output } = await render("/empty");
  expect(output).toMatch(
    /^（页面无可提取文本——可能是纯视觉页，请看截图）\n截图: （本次未产出截图，见下方备注）\n备注: 截图失败（.*），本次仅返回文本。\n/,
  );
  // The listing has to fail, as it would succeed if the capture had made the folder anew.
  expect(() => readdirSync(projectDir)).toThrow("ENOENT");
});

it("names the private address that a page was sent on to", async () => {
  // Both run at once, so that a refusal noted for one page would show if it slipped into the
  // result of the other.
  const [refused, other] = await Promise.all([render("/router"), render("/empty")]);
  expect(refused.output).toMatch(/^目标 IP 192\.168\.1\.1 是私网.*http:\/\/192\.168\.1\.1\/admin\n可改用 web_fetch/);
  expect(other.output).toMatch(/^（页面无/);
  // This address is refused as given, without a redirect.
  expect((await render("", { url: "http://10.0.0.1/" })).output).toMatch(/^目标 IP 10\.0\.0\.1 是私网/);
  expect((await render("", { url: " " })).output).toMatch(/^参数无效/);
});

it("tells a stopped capture from one that failed", async () => {
  // Earlier tests have already called the spy, and their calls would spoil the check that no
  // window was opened.
  openHidden.mockClear();
  const cancelled = `渲染捕获已被取消：${server.origin}/short\n可改用 web_fetch 抓取原始 HTML（若页面不依赖 JS 渲染）。`;
  expect((await render("/short", {}, AbortSignal.abort())).output).toBe(cancelled);
  expect(openHidden).not.toHaveBeenCalled();

  // "/short" was visited by an earlier test. Without the reset the wait below would end at once,
  // before this capture has asked for the page.
  server.visits.length = 0;
  const stop = new AbortController();
  const running = render("/short", {}, stop.signal);
  // Stops the capture only once the page has been requested, so this covers one that is under way,
  // unlike the signal above that was aborted beforehand.
  await vi.waitFor(() => expect(server.visits).toContain("/short"));
  stop.abort();
  expect((await running).output).toBe(cancelled);

  // The server drops the connection here, so the message must carry the browser's network error
  // and not speak of cancelling.
  const failed = await render("/abort");
  expect(failed.output).toMatch(/^渲染捕获失败（http.*\/abort）：net::ERR_/);
});
