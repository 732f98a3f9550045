import type { BrowserConnection, BrowserSession } from "../browser/browser-connection";

/** The browser's settings, the one page beside ours that may open: only there can the scale of an open window change. */
export const SETTINGS_PAGE = "chrome://settings/appearance";

export interface InterfaceScale {
  /** Where the browser's settings work differently, the scale holds from the next start. Of several, the last one wins. */
  set(scale: number): Promise<"now" | "next-start">;
  /** To be called when somebody may have zoomed the window by other means: the author's scale then comes back. */
  follow(): void;
}

export interface ScaleOptions {
  browser: BrowserConnection;
  page: BrowserSession;
  /** The browser remembers a zoom for each host. */
  host: string;
  scale: number;
}

/** A zoom comes in several steps. */
const FOLLOW_AFTER_MS = 300;
/** The page tells its zoom with a rounding error; the browser's smallest step is ten times this. */
const ROUNDING = 0.01;

export function keepScale({ browser, page, host, scale }: ScaleOptions): InterfaceScale {
  let wanted = scale;
  let change: Promise<"now" | "next-start"> | undefined;
  let canChange = true;
  let willLook = false;

  const apply = async () => {
    try {
      for (;;) {
        const applied = wanted;
        canChange = await zoomInSettings(browser, host, applied);
        if (applied === wanted) return canChange ? "now" : "next-start";
      }
    } finally {
      change = undefined;
    }
  };
  const set = (scale: number) => {
    wanted = scale;
    change ??= apply();
    return change;
  };
  const takeForeignZoomBack = async () => {
    const { cssVisualViewport } = await page.send("Page.getLayoutMetrics");
    const isForeign = Math.abs((cssVisualViewport.zoom ?? wanted) - wanted) > ROUNDING;
    if (isForeign && canChange) await set(wanted);
  };

  return {
    set,
    follow() {
      if (willLook) return;
      willLook = true;
      setTimeout(() => {
        willLook = false;
        takeForeignZoomBack().catch(windowGone);
      }, FOLLOW_AFTER_MS).unref();
    },
  };
}

async function zoomInSettings(browser: BrowserConnection, host: string, scale: number): Promise<boolean> {
  const { targetId } = await browser.send("Target.createTarget", {
    url: SETTINGS_PAGE,
    newWindow: true,
    // Together these two keep the window off the screen and the author's text cursor where it is.
    background: true,
    windowState: "minimized",
  });
  try {
    const settings = await browser.attach(targetId);
    const { result } = await settings.send("Runtime.evaluate", {
      expression: `(async () => {
        while (document.readyState !== "complete") await new Promise((resolve) => setTimeout(resolve, 10));
        if (!globalThis.chrome?.settingsPrivate?.setDefaultZoom) return false;
        await chrome.settingsPrivate.setDefaultZoom(${scale});
        chrome.send("removeZoomLevel", [${JSON.stringify(host)}]);
        return true;
      })()`,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value === true;
  } catch {
    return false;
  } finally {
    await browser.send("Target.closeTarget", { targetId });
  }
}

/** The window's `closed` event tells it. */
const windowGone = () => undefined;
