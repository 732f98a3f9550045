import type { BrowserConnection } from "../browser/browser-connection";

/**
 * Changes the scale of the open window. Only the browser's own settings page can do that, so it is opened for a moment
 * where the author does not see it. Where it works differently, the scale holds from the next start.
 */
export async function setDefaultZoom(browser: BrowserConnection, scale: number): Promise<"now" | "next-start"> {
  const { targetId } = await browser.send("Target.createTarget", {
    url: "chrome://settings/appearance",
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
        return true;
      })()`,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value ? "now" : "next-start";
  } catch {
    return "next-start";
  } finally {
    await browser.send("Target.closeTarget", { targetId });
  }
}
