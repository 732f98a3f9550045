import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";

// Tests and benches run in the repository's folder; a bench lies elsewhere itself by then.
const builtFolder = resolve("apps/desktop/dist");
const startScript = resolve("tests/support/start-on-open-port.mjs");
const START_LIMIT_MS = 60_000;

export interface ApplicationSettings {
  /** The author's home folder. A fresh one is made, and removed at the end, when none is given. */
  home?: string;
  env?: NodeJS.ProcessEnv;
  /** Holds "renderer" and "page-bridge"; the built application's own pages when it is left out. */
  buildDir?: string;
}

type Api = typeof window.brimelDesktop;

export interface RunningApplication {
  /** The application's own window. */
  page: Page;
  /** What the window's page gets of the main process. */
  ask<Member extends keyof Api>(
    member: Member,
    ...args: Api[Member] extends (...args: infer Given) => unknown ? Given : never
  ): Promise<Api[Member] extends (...args: never[]) => Promise<infer Reply> ? Reply : never>;
  /** Drives the window anew after its page or its browser has crashed. */
  connect(): Promise<Page>;
  home: string;
  process: ChildProcess;
  /** The exit code, or null when the process was killed. */
  exited: Promise<number | null>;
  /** Everything in the log files so far. */
  log(): string;
  /** Closes the window as the author would; kills an application that does not end within ten seconds. */
  close(): Promise<void>;
  kill(): Promise<void>;
  killBrowser(): void;
}

/** The whole built application in a home folder of its own, without a screen. */
export async function startBuiltApplication(settings: ApplicationSettings = {}): Promise<RunningApplication> {
  const home = settings.home ?? temporaryHome();
  const portFile = join(settingsFolder(home), "Tessary", "browser", "DevToolsActivePort");
  rmSync(portFile, { force: true });

  const { process: mainProcess, exited, output } = runBuiltApplication({ ...settings, home });
  const giveUp = (error: unknown): never => {
    mainProcess.kill("SIGKILL");
    throw error;
  };
  const started = await Promise.race([firstLine(portFile), exited]).catch(giveUp);
  if (typeof started !== "string") throw new Error(`The application ended before it opened its window:\n${output()}`);
  const drivers: Browser[] = [];
  const connect = async () => {
    const driver = await chromium.connectOverCDP(`http://127.0.0.1:${await firstLine(portFile)}`);
    drivers.push(driver);
    const [page] = driver.contexts().flatMap((context) => context.pages());
    if (!page) throw new Error("The application has no window");
    // Without a listener the driver would answer the browser's questions in place of the application.
    page.on("dialog", () => undefined);
    await page.waitForURL(/^https:/);
    return page;
  };
  const page = await connect().catch(giveUp);
  const devTools = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await devTools?.send("SystemInfo.getProcessInfo")) ?? {};
  const browser = processInfo.find(({ type }) => type === "browser");
  const killBrowser = () => {
    if (!browser) return;
    try {
      process.kill(-browser.id, "SIGKILL"); // with all its helpers
    } catch {
      // It has ended already.
    }
  };

  const leave = async () => {
    await exited;
    // After a killed application its browser ends too, but still writes into the home folder for a moment.
    killBrowser();
    await Promise.all(drivers.map((driver) => driver.close()));
    if (!settings.home) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  };
  const kill = () => {
    mainProcess.kill("SIGKILL");
    return leave();
  };
  return {
    page,
    ask: (member, ...args) =>
      page.evaluate(
        ([name, given]) =>
          (window.brimelDesktop as never as Record<string, (...args: unknown[]) => unknown>)[name]?.(...given),
        [member, args] as [string, unknown[]],
      ) as never,
    home,
    process: mainProcess,
    exited,
    log: () => readLog(home),
    connect,
    async close() {
      const limit = setTimeout(() => mainProcess.kill("SIGKILL"), 10_000);
      await page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
      await leave();
      clearTimeout(limit);
    },
    kill,
    killBrowser,
  };
}

/** The process alone, for runs that show no window to drive. */
export function runBuiltApplication({ home, env, buildDir }: ApplicationSettings & { home: string }) {
  const child = spawn(process.execPath, [startScript, buildDir ?? builtFolder], {
    // The author's own settings and log folders stay out of it.
    env: {
      ...process.env,
      HOME: home,
      USERPROFILE: home,
      XDG_CONFIG_HOME: "",
      BRIMEL_LOG_DIR: "",
      APPDATA: settingsFolder(home),
      LOCALAPPDATA: join(home, "AppData", "Local"),
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  const chunks: Buffer[] = [];
  for (const stream of [child.stdout, child.stderr]) stream.on("data", (chunk: Buffer) => chunks.push(chunk));
  const exited = new Promise<number | null>((resolve) => child.once("close", resolve));
  return { process: child as ChildProcess, exited, output: () => Buffer.concat(chunks).toString("utf8") };
}

const settingsFolder = (home: string) =>
  process.platform === "darwin" ? join(home, "Library", "Application Support") : join(home, ".config");

export const temporaryHome = () => mkdtempSync(join(tmpdir(), "tessary-home-"));

async function firstLine(file: string): Promise<string> {
  const giveUp = Date.now() + START_LIMIT_MS;
  while (Date.now() < giveUp) {
    const [line] = existsSync(file) ? readFileSync(file, "utf8").split("\n") : [];
    if (line) return line;
    await delay(20);
  }
  throw new Error("The window's browser did not open its port");
}

function readLog(home: string): string {
  const folder = join(home, ".brimel", "logs");
  if (!existsSync(folder)) return "";
  return readdirSync(folder)
    .map((file) => readFileSync(join(folder, file), "utf8"))
    .join("");
}
