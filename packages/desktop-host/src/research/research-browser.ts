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

const FLAGS = [
  "--headless=new",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // Sockets pass by our guard. Here the browser itself refuses a site of the internet the way into private networks.
  "--enable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets,LocalNetworkAccessChecksWebTransport",
];

export async function startResearchBrowser(
  program: string,
  isAllowed: (request: RequestFacts) => boolean | Promise<boolean>,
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

  // Asked for the whole browser at once, this also pauses what foreign frames and workers of all kinds request.
  connection.on("Fetch.requestPaused", async (paused) => {
    const { requestId } = paused;
    const errorReason = await refusalOf(paused).catch(() => "BlockedByClient" as const);
    await (errorReason
      ? connection.send("Fetch.failRequest", { requestId, errorReason })
      : connection.send("Fetch.continueRequest", { requestId })
    ).catch(() => undefined); // the page went away meanwhile
  });
  connection.on("Target.targetCreated", ({ targetInfo }) => {
    const isFurtherWindow = targetInfo.type === "page" && targetInfo.openerId !== undefined;
    if (isFurtherWindow)
      connection.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => undefined);
  });

  const [{ userAgent }] = await Promise.all([
    connection.send("Browser.getVersion"),
    connection.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] }),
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

function proxyParameters(proxy: ProxyChoice): { proxyServer?: string; proxyBypassList?: string } {
  if (proxy === "system") return {};
  if (proxy === "direct") return { proxyServer: "direct://" };
  return { proxyServer: proxy.server, proxyBypassList: proxy.bypass };
}
