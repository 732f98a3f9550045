/*
 * Times the application's window against a plain window of the same browser. It covers the start
 * up to the first text and to the working page, processor time while idle, the round trip of a
 * message, and a large text sent there and back. The starts run the built application in a process
 * of its own, with a page bridge that reports its times and closes the window. The messages use a
 * window opened directly from this process. All profiles, logs and pages lie in one temporary
 * folder, removed at the end.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { BrowserSession } from "../packages/desktop-host/src/browser/browser-connection";
import { findBrowser } from "../packages/desktop-host/src/browser/find-browser";
import { createMessageHandlers } from "../packages/desktop-host/src/messages/message-handlers";
import type { WindowSpec } from "../packages/desktop-host/src/platform";
import { openEmptyWindow } from "../packages/desktop-host/src/window/open-empty-window";
import { openWindow } from "../packages/desktop-host/src/window/open-window";
import { createFileSchemes } from "../packages/desktop-host/src/window/serve-requests";
import { startWindowBrowser } from "../packages/desktop-host/src/window/start-window-browser";
import { measure, record } from "./measure";

/**
 * Brings the build up to date before anything is copied from `dist`. The paths start from the
 * working directory, so the bench must run from the root of the repository.
 */
const { default: buildWhatChanged } = await import(pathToFileURL(resolve("scripts/build/build-what-changed.mjs")).href);
buildWhatChanged();
const built = resolve("apps/desktop/dist");
const home = mkdtempSync(join(tmpdir(), "tessary-window-bench-"));
const page = join(home, "index.html");
writeFileSync(page, "<!doctype html><title>第一章</title><p>雨停了，她还站在桥上。</p>");
const program = findBrowser();

/** The moment of the first text on the page, on the clock of `Date.now`. */
const FIRST_TEXT = `new Promise((resolve) => {
  const seen = (list) => {
    const [entry] = list.getEntriesByName("first-contentful-paint");
    if (entry) resolve(performance.timeOrigin + entry.startTime);
  };
  new PerformanceObserver(seen).observe({ type: "paint", buffered: true });
})`;

/** The moment after which the page that the author works with is on the screen. */
const WORKING_PAGE = `new Promise((resolve) => {
  const look = () => {
    if (document.querySelector("main")) requestAnimationFrame(() => setTimeout(() => resolve(Date.now())));
    else setTimeout(look, 5);
  };
  look();
})`;

/**
 * Evaluates the expression in the page, waits if it gives a promise, and brings the result back by
 * value. The result must therefore be something that can be serialized.
 */
async function inPage<Value>(session: BrowserSession, expression: string): Promise<Value> {
  const reply = await session.send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
  return reply.result.value as Value;
}

// The built application, whose page notes in the log when it was there and closes its window then.
const application = join(home, "application");
// Only the renderer is copied as it is; the page bridge is replaced by the wrapper below.
cpSync(join(built, "renderer"), join(application, "renderer"), { recursive: true });
mkdirSync(join(application, "page-bridge"));
// The wrapper starts both clocks, then calls the built bridge with the same `wire` and returns its
// result, so the page notices no difference. The closing semicolon is cut off because the bridge's
// text has to stand as an expression in parentheses. The window is closed only after the log has
// answered, or the times could be lost.
writeFileSync(
  join(application, "page-bridge", "page-bridge.js"),
  `(wire) => {
    Promise.all([${FIRST_TEXT}, ${WORKING_PAGE}])
      .then(([text, page]) => wire.request("log:write", [{ level: "info", message: "shown", meta: { text, page } }]))
      .then(() => wire.send("app:close-confirmed", []));
    return (${readFileSync(join(built, "page-bridge", "page-bridge.js"), "utf8")
      .trim()
      .replace(/;$/, "")})(wire);
  }`,
);
/**
 * Prints the time before the import, so loading the application's modules counts as part of the
 * start.
 */
const LAST_STEP_OF_START = `
  process.stdout.write(String(Date.now()));
  const { startDesktop } = await import(${JSON.stringify(pathToFileURL(join(built, "main", "start-desktop.js")))});
  await startDesktop({ buildDir: ${JSON.stringify(application)}, headless: true });`;

// A file: the threads of a program from the command line cannot start.
const startScript = join(home, "start.mjs");
writeFileSync(startScript, LAST_STEP_OF_START);

async function timesOfOurStart(): Promise<{ text: number; page: number }> {
  const logs = join(home, "logs");
  // Old logs have to go, or the pattern below could find the times of an earlier round.
  rmSync(logs, { recursive: true, force: true });
  // The home variables point into the temporary folder, which keeps the author's own settings out
  // of the run.
  const started = spawn(process.execPath, [startScript], {
    env: { ...process.env, HOME: home, USERPROFILE: home, XDG_CONFIG_HOME: home, BRIMEL_LOG_DIR: logs },
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The first output is the time that the script prints before it does anything else.
  const [begin] = await once(started.stdout, "data");
  // The process ends by itself once the page has closed its window; the log is read after that,
  // when it is complete.
  await once(started, "exit");
  const log = readdirSync(logs).map((file) => readFileSync(join(logs, file), "utf8"));
  const [, text, page] = /"text":([\d.]+),"page":(\d+)/.exec(log.join("")) ?? [];
  if (!text || !page) throw new Error(`The application showed no page:\n${log}`);
  // All three are moments on the same clock, so differences give durations: a begin of 1,000,000
  // and a text at 1,000,412.5 make 412.5 ms.
  return { text: Number(text) - Number(begin), page: Number(page) - Number(begin) };
}

async function timeToPlainText(): Promise<number> {
  // Taken before the browser starts, so its start counts here as it does for our own window.
  const begin = Date.now();
  // The same kind of window as ours: one with tabs loads pages of the browser's own beside the plain one.
  const flags = ["--headless=new", `--app=${pathToFileURL(page).href}`];
  const browser = await startWindowBrowser({ program, profileDir: join(home, "plain"), flags });
  const session = await browser.connection.attach(browser.targetId);
  // The first question may still meet the blank page that comes before.
  const firstText = () => inPage<number>(session, FIRST_TEXT);
  // Asks once more if the first question fails; a second failure ends the bench.
  const shown = await firstText().catch(firstText);
  await browser.connection.send("Browser.close");
  await browser.exited;
  return shown - begin;
}

const ours: { text: number; page: number }[] = [];
const plain: number[] = [];
// The two kinds take turns, so a machine that grows slower or faster meanwhile affects both alike.
for (let round = 0; round < 8; round++) {
  ours.push(await timesOfOurStart());
  plain.push(await timeToPlainText());
}
// The first round of each fills its profile.
const percentile = (times: number[], part: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * part)] ?? 0;
// Seven rounds are left without the first. `percentile` takes place floor(7 × 0.5) = 3 of the
// sorted times, the fourth of seven and so the median.
for (const [name, moment] of [
  ["first text in the window", "text"],
  ["page to work with", "page"],
] as const) {
  const took = percentile(
    ours.slice(1).map((times) => times[moment]),
    0.5,
  );
  const ratio = took / percentile(plain.slice(1), 0.5);
  record({ name: `${name}, from the last step of \`npm start\``, took, ratio });
}

/** Processor time of the process with everything that it has started, in milliseconds since their start. */
function processorTimeOf(root: number): number {
  // Takes a snapshot of all processes, since the browser's work is spread over many children. Each
  // entry keeps the parent's id, from which the tree is put together below.
  const processes = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      try {
        // The program's name stands in parentheses and may contain spaces, so everything up to the
        // last one is cut off first. What follows is the state, the parent and then numbers, of
        // which places 9 and 10 are the ticks in user and in system mode.
        const [, parent, ...numbers] = readFileSync(`/proc/${id}/stat`, "utf8")
          .replace(/^.*\) /s, "")
          .split(" ");
        return [{ id: Number(id), parent: Number(parent), ticks: Number(numbers[9]) + Number(numbers[10]) }];
      } catch {
        return []; // It has ended meanwhile.
      }
    });
  // Adds up the ticks of a process and all its descendants: a root with 5, a child with 3 and a
  // grandchild with 2 make 10 ticks, or 100 ms.
  const sumFrom = (id: number, ticks: number): number =>
    processes.filter(({ parent }) => parent === id).reduce((sum, child) => sum + sumFrom(child.id, child.ticks), ticks);
  // A tick is 10 ms at the usual 100 ticks a second. A root that has ended counts as 0 itself.
  return 10 * sumFrom(root, processes.find(({ id }) => id === root)?.ticks ?? 0);
}

async function idleTimeOf(root: number): Promise<number> {
  // Lets the work of starting die down, so that only idling falls between the two readings.
  await pause(15_000);
  const before = processorTimeOf(root);
  await pause(15_000);
  return processorTimeOf(root) - before;
}

// The processor times come from `/proc`, which other systems do not offer in this form.
if (process.platform === "linux") {
  // Points the script at the real build in place of the copy, whose bridge would close the window
  // as soon as the page was there.
  writeFileSync(startScript, LAST_STEP_OF_START.replace(application, built));
  const ours = spawn(process.execPath, [startScript], {
    env: { ...process.env, HOME: home, XDG_CONFIG_HOME: home, BRIMEL_LOG_DIR: join(home, "logs") },
    stdio: ["ignore", "ignore", "inherit"],
  });
  const flags = ["--headless=new", `--app=${pathToFileURL(page).href}`];
  const plainBrowser = await startWindowBrowser({ program, profileDir: join(home, "plain"), flags });
  // Both windows idle during the same seconds, so whatever else the machine does weighs on both.
  const [idle, plainIdle] = await Promise.all([ours, plainBrowser.process].map(({ pid = 0 }) => idleTimeOf(pid)));
  // The plain window counts as at least 10 ms, one tick. Otherwise a window that used no
  // measurable time would make the ratio infinite.
  record({
    name: "processor time of an idle window in 15 s",
    took: idle ?? 0,
    ratio: (idle ?? 0) / Math.max(plainIdle ?? 0, 10),
  });
  ours.kill("SIGTERM");
  await plainBrowser.connection.send("Browser.close");
  await Promise.all([once(ours, "exit"), plainBrowser.exited]);
}

const handlers = createMessageHandlers();
handlers.answer("echo", (value) => value);
/**
 * The bridge does nothing but make `wire` global, so that the expressions sent by `inPage` can use
 * it.
 */
const spec: WindowSpec = {
  pages: { kind: "bundle", dir: home, policy: "default-src 'self'" },
  title: "Tessary",
  background: "#fff",
  scale: 1,
  bridge: "(wire) => { globalThis.wire = wire; return {}; }",
};
const settings = { program, profileDir: join(home, "messages"), headless: true, locale: "zh-CN" };
const browser = await openEmptyWindow(spec, settings);
const window = await openWindow(spec, browser, { handlers, schemes: createFileSchemes() });
// The page must have loaded before it is asked anything, since the bridge's `wire` is needed
// there.
await new Promise<void>((resolve) => window.on("loaded", resolve));
// The plainest way there and back that the browser has: what lies between the two times is ours.
await window.page.send("Runtime.addBinding", { name: "askPlainly" });
// The other half of the plain way: the page calls `askPlainly`, this process hears of it and
// evaluates `answerPlainly()`, which resolves the promise that the page is waiting for.
window.page.on("Runtime.bindingCalled", ({ name }) => {
  if (name === "askPlainly") void window.page.send("Runtime.evaluate", { expression: "answerPlainly()" });
});
/**
 * Sends 2,000 messages each way, one at a time and in turn, and takes the times inside the page.
 * Only the finished lists come back, so fetching them is not part of any time.
 */
const roundTrips = await inPage<{ ours: number[]; plain: number[] }>(
  window.page,
  `(async () => {
    const ways = {
      ours: (count) => wire.request("echo", [count]),
      plain: (count) => new Promise((resolve) => {
        globalThis.answerPlainly = resolve;
        askPlainly(String(count));
      }),
    };
    const times = { ours: [], plain: [] };
    for (let count = 0; count < 2000; count++) {
      for (const way of ["ours", "plain"]) {
        const begin = performance.now();
        await ways[way](count);
        times[way].push(performance.now() - begin);
      }
    }
    return times;
  })()`,
);
for (const [name, part] of [
  ["request and reply, median", 0.5],
  ["request and reply, slowest of a hundred", 0.99],
] as const) {
  // For 0.99 this is place 1,980 of 2,000 sorted times, so about one in a hundred took longer.
  const took = percentile(roundTrips.ours, part);
  record({ name, took, ratio: took / percentile(roundTrips.plain, part) });
}

// A line has 11 characters of three bytes and a line break, 34 bytes in UTF-8, so 280,000 of them
// make about 9.5 MB. The closing `undefined` keeps the evaluation from sending the whole story
// back as its result.
await inPage(window.page, "globalThis.story = '雨停了，她还站在桥上。\\n'.repeat(280000); undefined");
// The page returns only the length, so the text crosses just twice, once in each direction.
await measure(
  "10 MB of prose to the main process and back",
  () => inPage(window.page, "wire.request('echo', [story]).then((text) => text.length)"),
  { limitMs: 1000 },
);
// The window goes first, as its browser uses a profile inside the folder. The retries help where
// files are released a little late.
await window.destroy();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
