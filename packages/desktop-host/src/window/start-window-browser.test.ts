/*
 * Runs real processes through the start of the window's browser, above all where it goes wrong.
 * One test kills a whole application while its browser is frozen and opens the same profile again;
 * the others let a start fail and give one up half way. The folders created here are removed once
 * their test is over.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { findBrowser } from "../browser/find-browser";
import { openEmptyWindow } from "./open-empty-window";
import { startWindowBrowser } from "./start-window-browser";

const WINDOW = { title: "Tessary", background: "#fff", scale: 1 };
const FLAGS = ["--headless=new", "data:text/html,"];

test.skipIf(process.platform === "win32")(
  "after a killed application the next one waits for the end of its browser",
  async () => {
    const home = mkdtempSync(join(tmpdir(), "tessary-killed-"));
    onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
    const settings = { program: findBrowser(), profileDir: join(home, "profile"), headless: true, locale: "zh-CN" };

    const application = spawn(process.execPath, ["--input-type=module", "-e", await buildApplication(home, settings)]);
    const gone = once(application, "exit");
    // The script from buildApplication prints this process id only after its window is open, so
    // the profile is surely in use by now.
    const former = Number((await once(application.stdout, "data"))[0]);
    // Frozen before its application dies, since it could otherwise be gone before the next start
    // meets it.
    process.kill(former, "SIGSTOP"); // as on a machine that is too busy to let it end
    application.kill("SIGKILL");
    await gone;

    // Until this fires the former browser cannot end, so an opening that does not wait for it
    // fails the check below.
    setTimeout(() => process.kill(former, "SIGCONT"), 1500);
    const browser = await openEmptyWindow(WINDOW, settings);
    expect(isRunning(former)).toBe(false);
    await browser.connection.send("Browser.close");
    await browser.exited;
  },
);

test("a browser that cannot start says why", async () => {
  // This program exits with 1 and says nothing, so the loop gives up at its first attempt instead
  // of trying six times.
  const options = { program: "/bin/false", profileDir: join(tmpdir(), "tessary-none"), flags: [] };
  await expect(startWindowBrowser(options)).rejects.toThrow("浏览器没有打开窗口");
  await expect(startWindowBrowser({ ...options, program: "/no/browser" })).rejects.toThrow("ENOENT");
});

test("a start that is given up ends the browser", async () => {
  const profileDir = mkdtempSync(join(tmpdir(), "tessary-given-up-"));
  onTestFinished(() => rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 }));
  const end = new AbortController();
  const started = startWindowBrowser({ program: findBrowser(), profileDir, flags: FLAGS, signal: end.signal });
  // The launch has already happened, as startWindowBrowser runs synchronously up to its first
  // await.
  end.abort();
  await expect(started).rejects.toThrow("浏览器没有打开窗口");
});

/** Another process can run our code only when it is built. */
async function buildApplication(outDir: string, settings: object): Promise<string> {
  const { build } = await import("vite");
  const ssr = fileURLToPath(new URL("./open-empty-window.ts", import.meta.url));
  await build({ configFile: false, logLevel: "warn", build: { ssr, outDir, emptyOutDir: false } });
  const built = pathToFileURL(join(outDir, "open-empty-window.js")).href;
  return `
    import { openEmptyWindow } from ${JSON.stringify(built)};
    const browser = await openEmptyWindow(${JSON.stringify(WINDOW)}, ${JSON.stringify(settings)});
    console.log(browser.process.pid);`;
}

function isRunning(pid: number): boolean {
  const state = execFileSync("ps", ["-A", "-o", "pid=,stat="], { encoding: "utf8" });
  // The space after the number keeps 41 from matching 412. A line with Z is a zombie: ended, but
  // not yet collected by its parent.
  return state.split("\n").some((line) => line.trim().startsWith(`${pid} `) && !line.includes("Z"));
}
