import { setTimeout as sleep } from "node:timers/promises";
import { type BrowsingPartition, type HiddenPage, PageLoadTimeout } from "@tessary/desktop-host";
import { errorMessage, withinTime } from "@tessary/shared-contracts";
import { assertPublicHttpUrl } from "../../../../research-network/public-address";
import { SsrfBlockedError } from "../../../../research-network/research-errors";
import { CHANGE_COUNT, COUNT_CHANGES, EXPAND_COLLAPSED, WHOLE_TEXT } from "./page-scripts";
import { takeScreenshots, VIEWPORT } from "./take-screenshots";

const LOAD_TIMEOUT_MS = 8000;
const STABLE_INTERVAL_MS = 500;
const TOTAL_BUDGET_MS = 20_000;

export interface CaptureOptions {
  /** Gets the screenshots. */
  projectDir: string;
  /** Opens what the page shows only on a click. */
  expandCollapsibles: boolean;
  includeText: boolean;
  signal: AbortSignal;
  /** The hosts that may be reached wherever they lie. */
  allowlist: readonly string[];
}

export type CaptureOutcome =
  | {
      ok: true;
      /** All text of the page, hidden one included. */
      text: string;
      /** The paths of the screenshots, from the top of the page down. */
      images: string[];
      /** For the author. */
      notes: string[];
    }
  | { ok: false; error: string };

export type CaptureRenderedPage = (url: string, options: CaptureOptions) => Promise<CaptureOutcome>;

/** Reads pages that say nothing before their scripts have run. */
export function createPageCapture(browser: Pick<BrowsingPartition, "openHidden">) {
  const running = new Set<{ url: string; refusal?: unknown }>();

  return {
    /** The browser only says that a request was blocked: whoever refuses a page's redirect tells here why. */
    noteRefusedRedirect(sentTo: string, refusal: unknown): void {
      for (const capture of running) if (capture.url === sentTo) capture.refusal = refusal;
    },

    /** Never fails. */
    async captureRenderedPage(url: string, options: CaptureOptions): Promise<CaptureOutcome> {
      const { signal, allowlist } = options;
      const capture: { url: string; refusal?: unknown } = { url };
      let page: HiddenPage | undefined;
      const letGo = () => {
        page?.stop();
        page?.destroy().catch(() => undefined); // it went by itself
        page = undefined;
      };
      running.add(capture);
      signal.addEventListener("abort", letGo);
      try {
        signal.throwIfAborted();
        await assertPublicHttpUrl(url, allowlist);
        page = await browser.openHidden(VIEWPORT);
        signal.throwIfAborted();
        const read = await withinBudget(readPage(page, url, options), url);
        signal.throwIfAborted();
        // A page that loads itself anew can be redirected at any time.
        if (capture.refusal) throw capture.refusal;
        return { ok: true, ...read };
      } catch (error) {
        return { ok: false, error: captureFailureMessage(capture.refusal ?? error, url, signal.aborted) };
      } finally {
        signal.removeEventListener("abort", letGo);
        running.delete(capture);
        letGo();
      }
    },
  };
}

async function readPage(page: HiddenPage, url: string, options: CaptureOptions) {
  const notes: string[] = [];
  await page.load(url, LOAD_TIMEOUT_MS).catch((error: unknown) => {
    throw error instanceof PageLoadTimeout ? new Error(`页面加载超时（${LOAD_TIMEOUT_MS}ms）：${url}`) : error;
  });
  if (page.address() && page.address() !== url) await assertPublicHttpUrl(page.address(), options.allowlist);
  await untilStable(page);
  if (options.expandCollapsibles) {
    await page.run(EXPAND_COLLAPSED);
    notes.push("已注入 CSS 强制展开折叠块后提取/截图。");
  }
  const text = options.includeText ? await page.run<string>(WHOLE_TEXT) : "";
  const images = await takeScreenshots(page, options.projectDir, notes);
  return { text, images, notes };
}

/** Until nothing has changed for one interval. A page that never rests uses up the budget. */
async function untilStable(page: HiddenPage): Promise<void> {
  await page.run(COUNT_CHANGES);
  let last = -1;
  for (let look = 0; look < TOTAL_BUDGET_MS / STABLE_INTERVAL_MS; look++) {
    await sleep(STABLE_INTERVAL_MS);
    const count = Number(await page.run(CHANGE_COUNT)) || 0;
    if (count === last) return;
    last = count;
  }
}

const withinBudget = <Result>(work: Promise<Result>, url: string): Promise<Result> =>
  withinTime(work, TOTAL_BUDGET_MS, () => {
    throw new Error(`页面渲染超时（总预算 ${TOTAL_BUDGET_MS}ms，含加载/稳定等待/截图）：${url}`);
  });

function captureFailureMessage(error: unknown, url: string, isAborted: boolean): string {
  if (error instanceof SsrfBlockedError) return error.message;
  const message = errorMessage(error);
  // The browser's messages end with the page's address, which can hold any word.
  if (isAborted || /abort|cancel|取消/i.test(message.replaceAll(url, ""))) return `渲染捕获已被取消：${url}`;
  return `渲染捕获失败（${url}）：${message}`;
}
