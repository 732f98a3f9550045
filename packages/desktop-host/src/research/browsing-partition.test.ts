import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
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
  const { origin } = await serve({
    "/wiki": `<body style="margin:0;background:#123456"><p id="name"></p>
      <script>alert("欢迎"); document.querySelector("p").textContent = "长安 " + (1 + 1)</script>`,
  });
  const page = await openHidden();
  await page.load(`${origin}/wiki#name`, 10_000);
  expect(page.address()).toBe(`${origin}/wiki#name`);
  expect(await page.run("document.querySelector('p').textContent")).toBe("长安 2");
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
