import { setTimeout as delay } from "node:timers/promises";
import { type LaunchedBrowser, type LaunchOptions, launchBrowser } from "../browser/launch-browser";

export interface WindowBrowser extends LaunchedBrowser {
  /** The one page that the browser opened by itself. */
  targetId: string;
}

const ATTEMPTS = 6;
const PAUSE_MS = 250;

/**
 * A browser that was killed together with the last run may still be ending. It then takes our start over, ends with it,
 * and our own process reports success without ever having shown a window.
 */
export async function startWindowBrowser(options: LaunchOptions): Promise<WindowBrowser> {
  for (let attempt = 1; ; attempt++) {
    const browser = launchBrowser(options);
    const targetId = await Promise.race([firstPage(browser), browser.connection.closed]);
    if (targetId) return { ...browser, targetId };
    const complaints = await browser.exited;
    if (browser.process.exitCode !== 0 || attempt === ATTEMPTS) {
      throw new Error(`浏览器没有打开窗口（${options.program}）：\n${complaints || "它没有说明原因。"}`);
    }
    await delay(PAUSE_MS, undefined, { signal: options.signal });
  }
}

/** Whether the author has closed the window by now. False when the browser failed. */
export async function isClosedByAuthor({ connection, targetId, exited, process }: WindowBrowser): Promise<boolean> {
  try {
    const { targetInfos } = await connection.send("Target.getTargets");
    return !targetInfos.some((target) => target.targetId === targetId);
  } catch {
    await exited;
    return process.exitCode === 0;
  }
}

function firstPage({ connection }: LaunchedBrowser): Promise<string> {
  return new Promise((resolve) => {
    const stop = connection.on("Target.targetCreated", ({ targetInfo }) => {
      if (targetInfo.type !== "page") return;
      stop();
      resolve(targetInfo.targetId);
    });
    connection.send("Target.setDiscoverTargets", { discover: true }).catch(browserEnded);
  });
}

/** The closed connection tells it too. */
const browserEnded = () => undefined;
