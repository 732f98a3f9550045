import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { textEncoding } from "../text-encoding";
import { type BrowserConnection, connectToBrowser } from "./browser-connection";

export interface LaunchedBrowser {
  connection: BrowserConnection;
  process: ChildProcess;
  /** Settles with the last lines of the browser's own complaints when its process is gone. */
  exited: Promise<string>;
  /** Ends the browser with all its helpers at once; what its pages stored last may be lost. */
  kill(): void;
}

export interface LaunchOptions {
  program: string;
  profileDir: string;
  flags: string[];
  /** Ends the browser at once, like `kill`, also while it is still starting. */
  signal?: AbortSignal;
}

/** After the browser itself, for the helpers that still write down what pages stored. */
const HELPERS_LIMIT_MS = 2000;

/**
 * Starts a browser that listens to nobody but us: on two pipes, without an open port.
 * When our process ends in whatever way, the pipes close and the browser with all its processes ends too.
 */
export function launchBrowser({ program, profileDir, flags, signal }: LaunchOptions): LaunchedBrowser {
  const child = spawn(program, [`--user-data-dir=${profileDir}`, ...STEADY_FLAGS, ...flags], {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env: { ...process.env, ...textEncoding() },
    // Ctrl+C in the terminal is meant for us: the browser would close at once and take unsaved text along.
    detached: process.platform !== "win32",
  });
  let complaints = "";
  child.stderr?.on("data", (chunk: Buffer) => {
    complaints = (complaints + chunk.toString("utf8")).slice(-2000);
  });
  const exited = new Promise<string>((resolve) => {
    child.once("error", (error) => resolve(error.message));
    child.once("close", () => resolve(complaints.trim()));
  });
  // One that hangs would keep us waiting for the end of a window that is long gone.
  child.once("exit", () => {
    const limit = setTimeout(() => killWithHelpers(child), HELPERS_LIMIT_MS);
    child.once("close", () => clearTimeout(limit));
  });
  const kill = () => killWithHelpers(child);
  signal?.addEventListener("abort", kill);
  const [, , , commands, answers] = child.stdio;
  return {
    connection: connectToBrowser(commands as Writable, answers as Readable),
    process: child,
    exited,
    kill,
  };
}

/** Killed alone, a browser leaves helpers that go on writing into its profile for a moment. */
function killWithHelpers(browser: ChildProcess): void {
  if (process.platform === "win32" || browser.pid === undefined) {
    browser.kill("SIGKILL");
    return;
  }
  try {
    process.kill(-browser.pid, "SIGKILL");
  } catch {
    // All of them have ended already.
  }
}

const runsAsRoot = process.getuid?.() === 0;

const STEADY_FLAGS = [
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-quic",
  "--disable-default-apps",
  // Other programs install theirs into every profile; none may read our pages. It also starts a tenth faster without.
  "--disable-extensions",
  "--disable-component-extensions-with-background-pages",
  // The profile holds no secrets of its own; asking the system's credential store would open a password prompt.
  "--password-store=basic",
  "--use-mock-keychain",
  // The spare renderer waits for the next site. Our window stays with one, and starts sooner without.
  "--disable-features=Translate,MediaRouter,OptimizationHints,SpareRendererForSitePerProcess",
  // The browser's sandbox refuses to run as root; the second flag hides the bar that says so.
  ...(runsAsRoot ? ["--no-sandbox", "--test-type"] : []),
];
