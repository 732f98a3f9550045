import { SETTINGS_PAGE } from "./interface-scale";
import type { WindowBrowser } from "./start-window-browser";

/**
 * The browser still has ways to open windows of its own, such as its context menu. Each page waits for us before it loads
 * anything, and every one but ours is closed.
 */
export async function refuseOtherPages({ connection, targetId }: WindowBrowser): Promise<void> {
  connection.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    if (targetInfo.targetId === targetId) return;
    const answer =
      targetInfo.url === SETTINGS_PAGE
        ? connection.session(sessionId).send("Runtime.runIfWaitingForDebugger")
        : connection.send("Target.closeTarget", { targetId: targetInfo.targetId });
    answer.catch(pageGone);
  });
  await connection.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "page" }],
  });
}

const pageGone = () => undefined;
