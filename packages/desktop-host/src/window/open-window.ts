import { existsSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as delay } from "node:timers/promises";
import type { BrowserSession } from "../browser/browser-connection";
import { createEventListeners } from "../event-listeners";
import type { MessageHandlers } from "../messages/message-handlers";
import type { AppWindow, Rect, WindowEvents, WindowSpec } from "../platform";
import { connectPage, type PageConnection } from "./connect-page";
import type { FirstFiles } from "./first-files";
import { holdBackLeaving } from "./hold-back-leaving";
import { keepScale } from "./interface-scale";
import { ownPages } from "./own-pages";
import { refuseOtherPages } from "./refuse-other-pages";
import { type FileSchemes, serveRequests } from "./serve-requests";
import type { WindowBrowser } from "./start-window-browser";
import { followFrame, type WindowFrame } from "./window-frame";

export interface BrowserWindow extends AppWindow {
  /** The page itself, for what only the browser can do in it. */
  readonly page: BrowserSession;
  push(channel: string, payload: unknown): void;
  workAreas(): Promise<Rect[]>;
}

/** Whom the pages talk to, and who finds their pictures. */
export interface PageServices {
  handlers: MessageHandlers;
  schemes: FileSchemes;
  firstFiles?: FirstFiles;
}

const CLIPBOARD = ["clipboardReadWrite", "clipboardSanitizedWrite"];

/** The browser writes down what pages stored while it ends; one that hangs is not waited for. */
const ENDING_LIMIT_MS = 5000;

/** Answers before the page gets its first document, so that whoever opens the window misses none of its events. */
export async function openWindow(
  spec: WindowSpec,
  browser: WindowBrowser,
  { handlers, schemes, firstFiles }: PageServices,
): Promise<BrowserWindow> {
  const { pages } = spec;
  const own = ownPages(pages);
  if (pages.kind === "bundle" && !existsSync(join(pages.dir, "index.html"))) {
    throw new Error(`The pages have not been built: ${pages.dir}`);
  }

  const { connection, targetId } = browser;
  const { origin, hostname } = new URL(own.address);
  const page = await connection.attach(targetId);
  const events = createEventListeners<WindowEvents>();
  const onRefused = (url: string) => events.emit("navigationRefused", url);
  const onBoundsSettled = (normal: Rect, maximised: boolean) => events.emit("boundsSettled", normal, maximised);
  let destroyed = false;

  const scale = keepScale({ browser: connection, page, host: hostname, scale: spec.scale });
  const reload = holdBackLeaving(page, targetId, {
    onCloseAsked() {
      const lastLook = following.then((frame) => frame.lookAgain()).catch(windowGone);
      void lastLook.then(() => events.emit("closeAsked"));
    },
    onReloadAsked: () => events.emit("reloadAsked"),
  });
  /** A moment after the answer, for whoever opens the window to listen. */
  const ready = () => prepared.then(() => delay());
  // All at once: while the browser is still starting, it takes its time for each answer. What the page needs comes first,
  // and all that it has to answer itself: once told to navigate, it is silent until its document has been let in.
  const connecting = connectPage({
    page,
    own,
    bridge: spec.bridge,
    mainFrameId: targetId,
    request: handlers.request,
    hear: (channel, args) => handlers.hear(window, channel, args),
    onFrameChanged() {
      scale.follow();
      void following.then((frame) => frame.follow());
    },
    onRefused,
  });
  const serving = serveRequests({
    session: page,
    pages,
    own,
    schemes,
    mainFrameId: targetId,
    firstFiles,
    onRefused,
    ready,
  });
  const telling = Promise.all([
    page.send("Page.enable"),
    page.send("Page.setLifecycleEventsEnabled", { enabled: true }),
  ]);
  // The browser makes a process for the page while it answers the rest.
  page.send("Page.navigate", { url: own.address }).catch(windowGone);
  const following = followFrame({ browser: connection, page, targetId, spec, onBoundsSettled });
  const prepared: Promise<[WindowFrame, PageConnection, ...unknown[]]> = Promise.all([
    following,
    connecting,
    serving,
    refuseOtherPages(browser, own),
    // The browser would ask for each of them in a bubble of its own, and remember a "no" for good.
    connection.send("Browser.grantPermissions", { permissions: CLIPBOARD, origin }),
    telling,
  ]);
  const [frame, connected] = await prepared;

  const window: BrowserWindow = {
    page,
    on: events.on,
    push: connected.push,
    minimise: frame.minimise,
    toggleMaximised: frame.toggleMaximised,
    raise: frame.raise,
    isMaximised: frame.isMaximised,
    normalBounds: frame.normalBounds,
    workAreas: frame.workAreas,
    askToClose: () => void page.send("Page.close").catch(windowGone),
    destroy() {
      destroyed = true;
      return endBrowser(browser);
    },
    reload,
    setScale: scale.set,
  };

  page.on("Page.lifecycleEvent", ({ name, frameId }) => {
    if (connected.isOpen() && name === "firstPaint" && frameId === targetId) events.emit("firstFrame");
  });
  page.on("Page.loadEventFired", () => {
    if (!connected.isOpen()) return;
    // A mouse with a "back" button would otherwise lead from the author's text to the blank page before ours.
    page.send("Page.resetNavigationHistory").catch(windowGone);
    events.emit("loaded");
  });
  page.on("Inspector.targetCrashed", () => {
    page
      .send("Page.reload")
      .then(() => events.emit("pageCrashed"))
      .catch(windowGone);
  });

  connection.on("Target.targetDestroyed", (gone) => {
    // On macOS the browser stays behind when the author closes a window whose page cannot be asked yet.
    if (gone.targetId === targetId) connection.send("Browser.close").catch(windowGone);
  });
  browser.exited.then(() => {
    frame.stopFollowing();
    const isClosed = destroyed || browser.process.exitCode === 0;
    events.emit("closed", isClosed ? "closed" : "browser-gone");
  });
  return window;
}

/** Closes the page without asking it. On macOS the browser would stay behind without a window. */
async function endBrowser({ connection, targetId, kill, exited }: WindowBrowser): Promise<void> {
  const limit = setTimeout(kill, ENDING_LIMIT_MS);
  await connection.send("Target.closeTarget", { targetId }).catch(windowGone);
  await connection.send("Browser.close").catch(windowGone);
  await exited;
  clearTimeout(limit);
}

/** The window's `closed` event tells it. */
const windowGone = () => undefined;
