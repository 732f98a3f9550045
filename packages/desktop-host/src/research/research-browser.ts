import type { BrowserConnection } from "../browser/browser-connection";
import { launchBrowser } from "../browser/launch-browser";
import type { ProtocolEvents } from "../browser/protocol";
import { makeTemporaryProfile } from "../browser/temporary-profile";
import type { HiddenPage, ProxyChoice, RequestFacts } from "../platform";
import { type GuardedPage, openHiddenPage, type PageSize } from "./hidden-page";

export interface ResearchBrowser {
  /** Each page has a profile of its own in memory, with the proxy it was opened with. */
  openPage(size: PageSize, proxy: ProxyChoice, onDestroyed: () => void): Promise<HiddenPage>;
  close(): Promise<void>;
  readonly ended: Promise<unknown>;
}

export interface ResearchGuard {
  isAllowed(request: RequestFacts): boolean | Promise<boolean>;
  /** Whether the address is of a service that the author has set up, which may need its neighbours. */
  isOwnService(url: string): boolean;
}

const FLAGS = [
  "--headless=new",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // Here the browser itself refuses a site of the internet the way into private networks.
  "--enable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets,LocalNetworkAccessChecksWebTransport,LocalNetworkAccessChecksWebRTC",
];

const LONGEST_DOCUMENT_BYTES = 32 * 1024 * 1024;
/** Sockets pass by our guard, and no text needs one. */
const WITHOUT_SOCKETS = { name: "Content-Security-Policy", value: "connect-src http: https: data: blob:" };

export async function startResearchBrowser(
  program: string,
  { isAllowed, isOwnService }: ResearchGuard,
): Promise<ResearchBrowser> {
  const profile = makeTemporaryProfile("tessary-research-", () => kill());
  const { connection, exited, kill } = launchBrowser({ program, profileDir: profile.dir, flags: FLAGS });
  const ended = exited.then(profile.remove);
  /** By the id of their target, which is also that of their top frame. */
  const pages = new Map<string, GuardedPage>();

  const refusalOf = async (paused: ProtocolEvents["Fetch.requestPaused"]) => {
    const { url } = paused.request;
    const redirected = paused.redirectedRequestId !== undefined;
    const isDocument = paused.resourceType === "Document";
    const page = isDocument ? pages.get(paused.frameId) : undefined;
    // An aborted navigation leaves the page where it is; a blocked one would put an error page in its place.
    if (page && !redirected && !page.mayNavigate(url)) return "Aborted";
    const request: RequestFacts = page
      ? { url, kind: "page", redirected, sentTo: page.sentTo() }
      : { url, kind: isDocument ? "frame" : "other", redirected };
    return (await isAllowed(request)) ? undefined : "BlockedByClient";
  };

  const answerRequest = async (paused: ProtocolEvents["Fetch.requestPaused"]) => {
    const { requestId } = paused;
    const errorReason = await refusalOf(paused).catch(() => "BlockedByClient" as const);
    return errorReason
      ? connection.send("Fetch.failRequest", { requestId, errorReason })
      : connection.send("Fetch.continueRequest", { requestId });
  };
  /**
   * Gives a document or worker its text anew. The browser takes it for one of the internet then, wherever the answer came
   * from. Otherwise all that a proxy in a private network has fetched would count as part of that network.
   */
  const handOver = async (paused: ProtocolEvents["Fetch.requestPaused"]) => {
    const { requestId, responseStatusCode: responseCode = 0, responseHeaders } = paused;
    const isRedirect = responseCode >= 300 && responseCode < 400;
    if (isRedirect || !responseHeaders || isOwnService(paused.request.url))
      return connection.send("Fetch.continueRequest", { requestId });
    const body = await takeBody(connection, requestId);
    return body === undefined
      ? connection.send("Fetch.failRequest", { requestId, errorReason: "Failed" })
      : connection.send("Fetch.fulfillRequest", {
          requestId,
          responseCode,
          responseHeaders: [...responseHeaders, WITHOUT_SOCKETS],
          body: body.toString("base64"),
        });
  };
  // Asked for the whole browser at once, this also pauses what foreign frames and workers of all kinds request.
  connection.on("Fetch.requestPaused", (paused) => {
    const hasAnswer = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined;
    (hasAnswer ? handOver(paused) : answerRequest(paused)).catch(() => undefined); // the page went away meanwhile
  });
  connection.on("Target.targetCreated", ({ targetInfo }) => {
    const isFurtherWindow = targetInfo.type === "page" && targetInfo.openerId !== undefined;
    if (isFurtherWindow)
      connection.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => undefined);
  });

  const [{ userAgent }] = await Promise.all([
    connection.send("Browser.getVersion"),
    connection.send("Fetch.enable", {
      patterns: [
        { urlPattern: "*" },
        { urlPattern: "*", resourceType: "Document", requestStage: "Response" },
        { urlPattern: "*", resourceType: "Other", requestStage: "Response" },
      ],
    }),
    connection.send("Target.setDiscoverTargets", { discover: true }),
  ]);

  return {
    ended,
    async close() {
      await connection.send("Browser.close").catch(() => undefined);
      await ended;
    },
    async openPage(size, proxy, onDestroyed) {
      const context = await connection.send("Target.createBrowserContext", proxyParameters(proxy));
      await Promise.all([
        connection.send("Browser.setDownloadBehavior", { behavior: "deny", ...context }),
        connection.send("Browser.grantPermissions", { permissions: [], ...context }),
      ]);
      const { targetId } = await connection.send("Target.createTarget", { url: "about:blank", ...context });
      const page = await openHiddenPage({
        session: await connection.attach(targetId),
        targetId,
        size,
        // Many sites turn a browser away that says it has no screen.
        userAgent: userAgent.replace("HeadlessChrome", "Chrome"),
        async discard() {
          if (!pages.delete(targetId)) return;
          onDestroyed();
          await connection.send("Target.disposeBrowserContext", context).catch(() => undefined);
        },
      });
      pages.set(targetId, page);
      connection.closed.then(() => page.end("The research browser has ended"));
      return page;
    },
  };
}

/** Nothing for an answer that is too long. */
async function takeBody(connection: BrowserConnection, requestId: string): Promise<Buffer | undefined> {
  const { stream: handle } = await connection.send("Fetch.takeResponseBodyAsStream", { requestId });
  const parts: Buffer[] = [];
  try {
    for (let size = 0; size <= LONGEST_DOCUMENT_BYTES; ) {
      const { data, base64Encoded, eof } = await connection.send("IO.read", { handle });
      const part = Buffer.from(data, base64Encoded ? "base64" : "utf8");
      parts.push(part);
      size += part.length;
      if (eof) return Buffer.concat(parts);
    }
    return undefined;
  } finally {
    connection.send("IO.close", { handle }).catch(() => undefined); // the page went away meanwhile
  }
}

function proxyParameters(proxy: ProxyChoice): { proxyServer?: string; proxyBypassList?: string } {
  if (proxy === "system") return {};
  if (proxy === "direct") return { proxyServer: "direct://" };
  return { proxyServer: proxy.server, proxyBypassList: proxy.bypass };
}
