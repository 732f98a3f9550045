import type { BrowserSession } from "../browser/browser-connection";

/** Puts a PNG on the system's clipboard, from the window's page. Fails with the browser's reason. */
export async function copyInPage(page: BrowserSession, png: Uint8Array): Promise<void> {
  const data = Buffer.from(png).toString("base64");
  // The browser refuses a page that the author does not look at; here the author may be in any program.
  await page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    const { exceptionDetails } = await page.send("Runtime.evaluate", {
      expression: `(${COPY})("${data}")`,
      userGesture: true,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? "The page cannot copy a picture.");
  } finally {
    // The page may be gone by now.
    page.send("Emulation.setFocusEmulationEnabled", { enabled: false }).catch(() => undefined);
  }
}

/** Runs in the page. */
const COPY = `(data) => {
  const text = atob(data);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
  const type = "image/png";
  return navigator.clipboard.write([new ClipboardItem({ [type]: new Blob([bytes], { type }) })]);
}`;
