import type { BrowserSession } from "../browser/browser-connection";
import type { HiddenPage, Plain } from "../platform";

export interface PageSize {
  width: number;
  height: number;
}

export interface HiddenPageOptions {
  session: BrowserSession;
  targetId: string;
  size: PageSize;
  userAgent: string;
  /** Takes the page away, with all it stored. */
  discard(): Promise<void>;
}

export interface GuardedPage extends HiddenPage {
  /** Asked for each navigation that begins: the page goes where it was told to and nowhere by itself. */
  mayNavigate(url: string): boolean;
  /** As it was last told, whatever became of it. */
  sentTo(): string;
  /** Rejects whatever still waits for the page. */
  end(reason: string): void;
}

export class PageLoadTimeout extends Error {
  override name = "PageLoadTimeout";
}

export async function openHiddenPage(options: HiddenPageOptions): Promise<GuardedPage> {
  const { session, targetId } = options;
  let address = "about:blank";
  let sentTo = "";
  let wantedAddress = "";
  let loadBegins = false;

  let end: GuardedPage["end"] = () => undefined;
  const ended = new Promise<never>((_, reject) => {
    end = (reason) => reject(new Error(reason));
  });
  ended.catch(() => undefined); // heard by those who wait for the page
  const whileOpen = <T>(work: Promise<T>) => Promise.race([ended, work]);

  session.on("Inspector.targetCrashed", () => end("The hidden page has crashed"));
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id === targetId) address = frame.url + (frame.urlFragment ?? "");
  });
  session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId === targetId) address = url;
  });
  // An open dialog would hold the page's scripts up for good.
  session.on("Page.javascriptDialogOpening", () => {
    session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => undefined);
  });
  await Promise.all([
    session.send("Page.enable"),
    session.send("Emulation.setDeviceMetricsOverride", { ...options.size, deviceScaleFactor: 1, mobile: false }),
    session.send("Emulation.setUserAgentOverride", { userAgent: options.userAgent }),
  ]);

  const navigate = async (url: string) => {
    const loaded = nextLoad(session);
    const { errorText } = await session.send("Page.navigate", { url });
    if (errorText) throw new Error(`${errorText}: ${url}`);
    await loaded;
  };

  return {
    end,
    mayNavigate(url) {
      // The browser may ask for the secure form of the wanted address first.
      const isOurs = loadBegins || url === wantedAddress;
      loadBegins = false;
      return isOurs;
    },
    sentTo: () => sentTo,
    async load(url, timeoutMs) {
      sentTo = url;
      const wanted = new URL(url);
      wanted.hash = ""; // requests go without it
      wantedAddress = wanted.href;
      loadBegins = true;
      await whileOpen(within(timeoutMs, navigate(url), `Not loaded after ${timeoutMs} ms: ${url}`));
    },
    address: () => address,
    async run<T extends Plain>(script: string) {
      const { result, exceptionDetails } = await whileOpen(
        session.send("Runtime.evaluate", { expression: script, awaitPromise: true, returnByValue: true }),
      );
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return (result.value ?? null) as T;
    },
    async capture() {
      const { data } = await whileOpen(session.send("Page.captureScreenshot", { format: "png" }));
      return Buffer.from(data, "base64");
    },
    stop() {
      session.send("Page.stopLoading").catch(() => undefined);
    },
    async destroy() {
      end("The hidden page was destroyed");
      await options.discard();
    },
  };
}

function nextLoad(session: BrowserSession): Promise<void> {
  return new Promise((resolve) => {
    const stop = session.on("Page.loadEventFired", () => {
      stop();
      resolve();
    });
  });
}

async function within<T>(timeoutMs: number, work: Promise<T>, failure: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new PageLoadTimeout(failure)), timeoutMs);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}
