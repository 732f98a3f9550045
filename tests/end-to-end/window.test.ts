/*
 * Runs the built application as a real process and checks how its window opens, closes, recovers
 * from crashes and shares a home with further starts. Applications started through start are
 * collected in running, and the hook after each test kills whatever is left there. A close can end
 * the process, be held up by an unsaved draft, or be confirmed by the page, and the exit code or a
 * fresh connection shows what came of it.
 */
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { version } from "../../apps/desktop/package.json";
import {
  type ApplicationSettings,
  type RunningApplication,
  runBuiltApplication,
  startBuiltApplication,
  temporaryHome,
} from "../support/built-application";

const running: RunningApplication[] = [];
const start = async (settings?: ApplicationSettings) => {
  const application = await startBuiltApplication(settings);
  running.push(application);
  return application;
};
const keptHome = () => {
  const home = temporaryHome();
  // This runs after the hook that kills the applications, so none of them still uses the folder.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
};
/** The built application with a single page, which keeps its window while a draft is unsaved. */
const unsavedPages = () => {
  const buildDir = mkdtempSync(join(tmpdir(), "tessary-pages-"));
  onTestFinished(() => rmSync(buildDir, { recursive: true }));
  cpSync(fileURLToPath(new URL("./unsaved-page/", import.meta.url)), join(buildDir, "renderer"), { recursive: true });
  // The bridge to the main process is the built one, so the replaced page talks to the same
  // window.brimelDesktop as the real pages.
  const built = fileURLToPath(new URL("../../apps/desktop/dist/page-bridge/", import.meta.url));
  cpSync(built, join(buildDir, "page-bridge"), { recursive: true });
  return buildDir;
};
afterEach(async () => {
  await Promise.all(running.splice(0).map((application) => application.kill()));
});

test("the window shows its first page, which reaches the main process", async () => {
  const { page, log } = await start();
  const complaints: string[] = [];
  page.on("console", (message) => complaints.push(message.text()));
  page.on("pageerror", (error) => complaints.push(error.message));
  // The first load was over before anyone listened, so the page is loaded again to hear its
  // complaints.
  await page.reload();

  await page.getByText(version).waitFor();
  expect(await page.evaluate(() => window.brimelDesktop.getAppVersion())).toBe(version);
  expect(complaints).toEqual([]);
  expect(log()).toContain("desktop main starting");
});

test("a page with nothing unsaved lets its window close, and the application ends", async () => {
  const { page, exited } = await start();
  await page.getByText(version).waitFor();
  // The window may take the page away before the call is answered, so its failure is ignored and
  // the exit code counts.
  await page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
  expect(await exited).toBe(0);
});

test("a page with an unsaved draft keeps its window until the draft is saved", async () => {
  const { page, process, exited } = await start({ buildDir: unsavedPages() });
  await page.getByRole("textbox").fill("雨停了，她还站在桥上。");
  // The page shows how often it was asked to close: 1 after the window's own close, 2 after the
  // signal.
  const asked = (times: number) =>
    page
      .getByRole("status")
      .filter({ hasText: String(times) })
      .waitFor();
  await page.evaluate(() => window.brimelDesktop.close());
  await asked(1);
  process.kill("SIGTERM");
  await asked(2);
  expect(await page.getByRole("textbox").inputValue()).toBe("雨停了，她还站在桥上。");
  expect(process.exitCode).toBeNull();

  await page.getByRole("button").click();
  await page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
  expect(await exited).toBe(0);
});

test("a page that crashes comes back with its road to the main process", async () => {
  const { page, log, connect } = await start();
  const devTools = await page.context().newCDPSession(page);
  // Nothing may answer once the page is down, so the command is not awaited.
  devTools.send("Page.crash").catch(() => undefined);
  await expect.poll(log).toContain("the page crashed");
  await (await connect()).getByText(version).waitFor();
});

test("a browser that is killed is started again with the window, and the log tells of it", async () => {
  const { exited, killBrowser, connect, log } = await start({ home: keptHome() });
  killBrowser();
  await expect.poll(log).toContain("the window's browser has ended unexpectedly");
  // Connecting fails until the new browser is up, so it is tried every 200 ms for up to 30
  // seconds.
  const page = await vi.waitFor(connect, { timeout: 30_000, interval: 200 });
  await page.getByText(version).waitFor();
  await page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
  expect(await exited).toBe(0);
});

test("a second start leaves the window to the first", async () => {
  const { page, home } = await start();
  expect(await runBuiltApplication({ home }).exited).toBe(0);
  expect(await page.evaluate(() => window.brimelDesktop.getAppVersion())).toBe(version);
});

test("a start that comes while the window decides whether to close takes over when it does", async () => {
  const home = keptHome();
  const first = await start({ home, buildDir: unsavedPages() });
  await first.page.getByRole("textbox").fill("雨停了，她还站在桥上。");
  await first.page.evaluate(() => window.brimelDesktop.close());
  await first.page.getByRole("status").filter({ hasText: "1" }).waitFor();

  // Awaiting this here would block the test, because the new window comes when the first one has
  // closed.
  const next = start({ home });
  await delay(1500); // A start needs less to find the first one.
  await first.page.evaluate(() => window.brimelDesktop.confirmClose()).catch(() => undefined);
  await (await next).page.getByText(version).waitFor();
});

test("an unattended run reports its first frame and ends, also beside an open window", async () => {
  const home = keptHome();
  const env = { BRIMEL_SMOKE: "1" };
  const alone = runBuiltApplication({ home, env });
  expect(await alone.exited).toBe(0);
  expect(alone.output()).toBe("BRIMEL_SMOKE_READY\n");

  // With a window open on the same home, an ordinary second start just ends, but the unattended
  // run must still print its line.
  await start({ home });
  const beside = runBuiltApplication({ home, env });
  expect(await beside.exited).toBe(0);
  expect(beside.output()).toBe("BRIMEL_SMOKE_READY\n");
});
