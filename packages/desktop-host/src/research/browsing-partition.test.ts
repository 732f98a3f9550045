import { createServer, type RequestListener } from "node:http";
import { type AddressInfo, createServer as createTcpServer } from "node:net";
import { setTimeout } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import sharp from "sharp";
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { findBrowser } from "../browser/find-browser";
import type { RequestFacts } from "../platform";
import { createBrowsingPartition } from "./browsing-partition";
import { PageLoadTimeout } from "./hidden-page";

const research = createBrowsingPartition(findBrowser);
afterAll(() => research.dispose());
beforeEach(async () => {
  await research.setProxy("direct");
  research.guard(() => true);
});

async function openHidden() {
  const page = await research.openHidden({ width: 1280, height: 800 });
  onTestFinished(() => page.destroy());
  return page;
}

/** A server on this machine that remembers who knocked. */
async function serve(answers: Record<string, string | RequestListener>) {
  const visits: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? "";
    visits.push(path);
    const answer = answers[path];
    if (typeof answer === "function") return answer(request, response);
    response.writeHead(answer === undefined ? 404 : 200, { "content-type": "text/html; charset=utf-8" }).end(answer);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, visits };
}

const redirectTo =
  (address: string): RequestListener =>
  (_, response) =>
    response.writeHead(302, { location: address }).end();

test("a hidden page runs its scripts and gives its text and its picture", async () => {
  const wiki = `<body style="margin:0;background:#123456"><p id="name"></p><img src="/seal.svg">
    <script>alert("欢迎"); document.querySelector("p").textContent = "长安 " + (1 + 1)</script>`;
  const answer =
    (type: string, text: string): RequestListener =>
    (_, response) =>
      response.writeHead(200, { "content-type": type, "content-encoding": "gzip" }).end(gzipSync(text));
  const { origin } = await serve({
    "/wiki": answer("text/html; charset=utf-8", wiki),
    "/seal.svg": answer("image/svg+xml", '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>'),
  });
  const page = await openHidden();
  await page.load(`${origin}/wiki#name`, 10_000);
  expect(page.address()).toBe(`${origin}/wiki#name`);
  expect(await page.run("document.querySelector('p').textContent")).toBe("长安 2");
  expect(await page.run("document.images[0].naturalWidth")).toBe(7);
  expect(await page.run("navigator.userAgent")).not.toContain("Headless");
  await expect(page.run("missing.name")).rejects.toThrow("missing is not defined");

  const picture = sharp(await page.capture());
  expect(await picture.metadata()).toMatchObject({ format: "png", width: 1280, height: 800 });
  const corner = await picture.extract({ left: 1270, top: 790, width: 1, height: 1 }).removeAlpha().raw().toBuffer();
  expect([...corner]).toEqual([0x12, 0x34, 0x56]);
});

test("nothing reaches an address that the guard refuses, by whatever road", async () => {
  const secret = await serve({});
  const open = await serve({
    "/": `<body><img src="${secret.origin}/image"><img src="/moved"><iframe src="${secret.origin}/frame"></iframe>
      <link rel="stylesheet" href="${secret.origin}/style">
      <script>
        const knock = "fetch('${secret.origin}/worker', { mode: 'no-cors' })";
        new Worker(URL.createObjectURL(new Blob([knock])));
        new SharedWorker(URL.createObjectURL(new Blob([knock])));
        navigator.serviceWorker.register("/service.js");
        navigator.sendBeacon("${secret.origin}/beacon");
        fetch("${secret.origin}/fetch", { mode: "no-cors" }).catch(() => { document.title = "refused"; });
      </script>`,
    "/service.js": (_, response) =>
      response.writeHead(200, { "content-type": "text/javascript" }).end(`fetch("${secret.origin}/service")`),
    "/moved": redirectTo(`${secret.origin}/redirected`),
  });
  const refused: RequestFacts[] = [];
  research.guard((request) => {
    if (!request.url.startsWith(secret.origin)) return true;
    refused.push(request);
    return false;
  });

  const page = await openHidden();
  await page.load(open.origin, 10_000);
  await vi.waitFor(() => expect(refused.map(({ url }) => new URL(url).pathname)).toContain("/service"), 5000);
  expect(await page.run("document.title")).toBe("refused");
  await expect(page.load(`${open.origin}/moved`, 10_000)).rejects.toThrow("BLOCKED");

  expect(refused).toContainEqual({ url: `${secret.origin}/frame`, kind: "frame", redirected: false });
  expect(refused).toContainEqual({ url: `${secret.origin}/redirected`, kind: "other", redirected: true });
  const sentTo = `${open.origin}/moved`;
  expect(refused).toContainEqual({ url: `${secret.origin}/redirected`, kind: "page", redirected: true, sentTo });
  expect(secret.visits).toEqual([]);

  research.guard(() => {
    throw new Error("broken");
  });
  await expect(page.load(open.origin, 10_000)).rejects.toThrow("BLOCKED");
});

test("a page stays where it was sent: it opens no window, downloads nothing and asks for nothing", async () => {
  const elsewhere = await serve({ "/": "elsewhere" });
  const { origin } = await serve({
    "/": "here",
    "/file": (_, response) => response.writeHead(200, { "content-disposition": "attachment" }).end("file"),
    "/start": redirectTo("/"),
  });
  const page = await openHidden();
  await page.load(`${origin}/start`, 10_000);
  expect(page.address()).toBe(`${origin}/`);

  await page.run(`location.href = "${elsewhere.origin}"`);
  await page.run(`window.open("${elsewhere.origin}") && null`);
  expect(await page.run("Notification.requestPermission()")).toBe("denied");
  await expect(page.load(`${origin}/file`, 10_000)).rejects.toThrow("ABORTED");
  expect(await page.run("document.body.innerText")).toBe("here");
  expect((await page.capture()).length).toBeGreaterThan(0);
  expect(elsewhere.visits).toEqual([]);
});

test("a page uses the proxy that was set when it was opened", async () => {
  const proxy = await serve({ "http://books.example/": "through the proxy" });
  await research.setProxy({ server: proxy.origin, bypass: "localhost,127.0.0.1,::1" });
  const page = await openHidden();
  await research.setProxy("direct");
  await page.load("http://books.example/", 10_000);
  expect(await page.run("document.body.innerText")).toBe("through the proxy");

  const { origin } = await serve({ "/": "past the proxy" });
  await page.load(origin, 10_000);
  expect(await page.run("document.body.innerText")).toBe("past the proxy");
});

test("no page opens a socket to this computer, also when it came through a proxy", async () => {
  const knocks: string[] = [];
  const service = createTcpServer((socket) => {
    socket
      .on("error", () => undefined)
      .once("data", (bytes) => {
        knocks.push(String(bytes));
        socket.destroy();
      });
  });
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void service.close());
  const { port } = service.address() as AddressInfo;
  const knock = (from: string) => `for (const host of ["localhost", "127.0.0.1"]) {
    try { new WebSocket("ws://" + host + ":${port}/${from}") } catch {}
  }`;
  const turn = { urls: `turn:127.0.0.1:${port}?transport=tcp`, username: "a", credential: "b" };
  const script =
    (text: string): RequestListener =>
    (_, response) =>
      response.writeHead(200, { "content-type": "text/javascript" }).end(text);
  const proxy = await serve({
    "http://books.example/": `<script>${knock("page")}</script>
      <iframe src="/frame"></iframe><iframe srcdoc='<script>${knock("inner-frame")}</script>'></iframe>
      <iframe src="data:text/html,<script>${encodeURIComponent(knock("data-frame"))}</script>"></iframe>
      <script>
        const blob = URL.createObjectURL(new Blob([${JSON.stringify(knock("blob"))}]));
        for (const address of ["/worker.js", blob]) new Worker(address) && new SharedWorker(address);
        const call = new RTCPeerConnection({ iceServers: [${JSON.stringify(turn)}] });
        call.createDataChannel("");
        call.createOffer().then((offer) => call.setLocalDescription(offer));
      </script>`,
    "http://books.example/frame": `<script>${knock("frame")}</script>`,
    "http://books.example/worker.js": script(`${knock("worker")}; fetch("/done")`),
  });
  await research.setProxy({ server: proxy.origin, bypass: "" });
  const page = await openHidden();
  await page.load("http://books.example/", 10_000);
  await vi.waitFor(() => expect(proxy.visits).toContain("http://books.example/done"), 5000);
  await setTimeout(1000);
  expect(knocks).toEqual([]);
});

test("only a page of the author's own services shows pictures of others on this computer", async () => {
  const neighbour = await serve({ "/a.png": "" });
  const { origin } = await serve({ "/": `<img src="${neighbour.origin}/a.png">` });
  const page = await openHidden();
  await page.load(origin, 10_000);
  expect(neighbour.visits).toEqual([]);
  research.guard(
    () => true,
    (url) => url.startsWith(origin),
  );
  await page.load(origin, 10_000);
  expect(neighbour.visits).toEqual(["/a.png"]);
});

test("waiting for a page ends with its time, with the page and with the browser", async () => {
  const { origin } = await serve({ "/silent": () => undefined, "/": "here" });
  const page = await openHidden();
  await expect(page.load(`${origin}/silent`, 300)).rejects.toThrow(PageLoadTimeout);
  await Promise.all([expect(page.load(`${origin}/silent`, 10_000)).rejects.toThrow("destroyed"), page.destroy()]);

  const another = await openHidden();
  await Promise.all([expect(another.run("new Promise(() => {})")).rejects.toThrow(), research.dispose()]);
  const afterwards = await openHidden();
  await afterwards.load(origin, 10_000);
  expect(await afterwards.run("document.body.innerText")).toBe("here");
});
