import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { BrowserSession } from "../packages/desktop-host/src/browser/browser-connection";
import { findBrowser } from "../packages/desktop-host/src/browser/find-browser";
import { createMessageHandlers } from "../packages/desktop-host/src/messages/message-handlers";
import { openWindow } from "../packages/desktop-host/src/window/open-window";
import { createFileSchemes } from "../packages/desktop-host/src/window/serve-requests";
import { startWindowBrowser } from "../packages/desktop-host/src/window/start-window-browser";
import { measure, record } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-window-bench-"));
const page = join(home, "index.html");
writeFileSync(page, "<!doctype html><title>第一章</title><p>雨停了，她还站在桥上。</p>");
const program = findBrowser();
const handlers = createMessageHandlers();
handlers.answer("echo", (value) => value);

async function inPage<Value>(session: BrowserSession, expression: string): Promise<Value> {
  const reply = await session.send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
  return reply.result.value as Value;
}

/** The moment of the first text on the page, on the clock of `Date.now`. */
const firstText = (session: BrowserSession) =>
  inPage<number>(
    session,
    `new Promise((resolve) => {
      const seen = (list) => {
        const entry = list.getEntriesByName("first-contentful-paint")[0];
        if (entry) resolve(performance.timeOrigin + entry.startTime);
      };
      new PerformanceObserver(seen).observe({ type: "paint", buffered: true });
    })`,
  );

function openOurWindow() {
  return openWindow(
    {
      pages: { kind: "bundle", dir: home, policy: "default-src 'self'" },
      title: "Tessary",
      background: "#fff",
      scale: 1,
      bridge: "(wire) => { globalThis.wire = wire; return {}; }",
    },
    {
      program,
      profileDir: join(home, "ours"),
      headless: true,
      extraFlags: [],
      locale: "zh-CN",
      handlers,
      schemes: createFileSchemes(),
    },
  );
}

async function timeToOurText(): Promise<number> {
  const begin = Date.now();
  const window = await openOurWindow();
  await new Promise<void>((resolve) => window.on("loaded", resolve));
  const shown = await firstText(window.page);
  await window.destroy();
  return shown - begin;
}

async function timeToPlainText(): Promise<number> {
  const begin = Date.now();
  const flags = ["--headless=new", pathToFileURL(page).href];
  const browser = await startWindowBrowser({ program, profileDir: join(home, "plain"), flags });
  const session = await browser.connection.attach(browser.targetId);
  // The first question may still meet the blank page that comes before.
  const shown = await firstText(session).catch(() => firstText(session));
  await browser.connection.send("Browser.close");
  await browser.exited;
  return shown - begin;
}

const ours: number[] = [];
const plain: number[] = [];
for (let round = 0; round < 8; round++) {
  ours.push(await timeToOurText());
  plain.push(await timeToPlainText());
}
// The first round of each fills its profile.
const percentile = (times: number[], part: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * part)] ?? 0;
const took = percentile(ours.slice(1), 0.5);
record({ name: "window with its first text on the page", took, ratio: took / percentile(plain.slice(1), 0.5) });

const window = await openOurWindow();
await new Promise<void>((resolve) => window.on("loaded", resolve));
const roundTrips = await inPage<number[]>(
  window.page,
  `(async () => {
    const times = [];
    for (let count = 0; count < 2000; count++) {
      const begin = performance.now();
      await wire.request("echo", [count]);
      times.push(performance.now() - begin);
    }
    return times;
  })()`,
);
record({ name: "request and reply, median", took: percentile(roundTrips, 0.5), limitMs: 0.5 });
record({ name: "request and reply, slowest of a hundred", took: percentile(roundTrips, 0.99), limitMs: 2 });

await inPage(window.page, "globalThis.story = '雨停了，她还站在桥上。\\n'.repeat(280000); undefined");
await measure(
  "10 MB of prose to the main process and back",
  () => inPage(window.page, "wire.request('echo', [story]).then((text) => text.length)"),
  { limitMs: 1000 },
);
await window.destroy();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
