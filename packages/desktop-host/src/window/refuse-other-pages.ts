import { SETTINGS_PAGE } from "./interface-scale";
import { isOwnPage, type OwnPages } from "./own-pages";
import type { WindowBrowser } from "./start-window-browser";

/**
 * The browser has ways to open windows of its own, such as its context menu. They load nothing, since what they ask for may
 * hold a piece of the manuscript, and are closed at once.
 */
export async function refuseOtherPages({ connection, targetId }: WindowBrowser, own: OwnPages): Promise<void> {
  connection.on("Target.targetCreated", ({ targetInfo }) => {
    if (targetInfo.type !== "page" || targetInfo.targetId === targetId || targetInfo.url === SETTINGS_PAGE) return;
    connection.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(pageGone);
  });
  connection.on("Fetch.requestPaused", ({ requestId, request, frameId }) => {
    // What our window may show is decided where its requests are answered.
    const answer =
      frameId === targetId || isOwnPage(request.url, own)
        ? connection.send("Fetch.continueRequest", { requestId })
        : connection.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    answer.catch(pageGone);
  });
  await connection.send("Fetch.enable", { patterns: [{ urlPattern: "*", resourceType: "Document" }] });
}

const pageGone = () => undefined;
