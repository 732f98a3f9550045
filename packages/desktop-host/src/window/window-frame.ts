import type { BrowserSession } from "../browser/browser-connection";
import type { ScreenInfo, WindowBounds, WindowState } from "../browser/protocol";
import type { AppWindow, Rect, WindowEvents, WindowSpec } from "../platform";
import { isInSight } from "./in-sight";

type FrameMembers = "minimise" | "toggleMaximised" | "raise" | "isMaximised" | "normalBounds";

export interface WindowFrame extends Pick<AppWindow, FrameMembers> {
  workAreas(): Promise<Rect[]>;
  /** To be called when the frame may have changed: it is looked at until it has settled. */
  follow(): void;
  /** Looks once more and tells what it finds, since a window can be moved without a sign. Never fails. */
  lookAgain(): Promise<void>;
  stopFollowing(): void;
}

export interface FrameOptions {
  browser: BrowserSession;
  page: BrowserSession;
  targetId: string;
  spec: WindowSpec;
  onBoundsSettled: WindowEvents["boundsSettled"];
}

/** What stays the same from one look to the next has settled. */
const LOOK_EVERY_MS = 500;

/** Size, place and state of the window on the author's screen. */
export async function followFrame(options: FrameOptions): Promise<WindowFrame> {
  const { browser, page, targetId, spec, onBoundsSettled } = options;
  const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
  const screens = async () => (await page.send("Emulation.getScreenInfos")).screenInfos;
  const look = async (): Promise<WindowBounds> => {
    const { bounds } = await browser.send("Browser.getWindowBounds", { windowId });
    // A window manager can put a window on the whole screen without the browser knowing.
    const isWhole = bounds.windowState === "normal" && (await screens()).some((screen) => fills(bounds, screen));
    return isWhole ? { ...bounds, windowState: "fullscreen" } : bounds;
  };
  const change = (bounds: Partial<WindowBounds>) => browser.send("Browser.setWindowBounds", { windowId, bounds });
  const show = (choose: (now: WindowState) => WindowState) =>
    look()
      .then(({ windowState }) => change({ windowState: choose(windowState) }))
      .catch(windowGone);

  const workAreas = async (): Promise<Rect[]> =>
    (await screens()).map((screen) => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }));

  // A maximised window tells only its maximised bounds; those to come back to are remembered here.
  let normal: Rect = { ...placed(await look()), ...spec.bounds };
  let seen = "";
  let settled = "";

  /** Where a window has to go whose display was taken away since it stood there. Not every system sees to that. */
  const placeInSight = async (window: Rect): Promise<{ left?: number; top?: number }> => {
    const displays = await workAreas();
    const [display] = displays;
    return display && !isInSight(window, displays) ? { left: display.x, top: display.y } : {};
  };

  const lookAgain = async () => {
    const bounds = await look();
    if (bounds.windowState === "normal") normal = placed(bounds);
    return bounds;
  };

  /** Answers whether there is nothing left to follow. */
  const hasSettled = async (): Promise<boolean> => {
    const bounds = await lookAgain();
    const { windowState, width, height } = bounds;
    const now = JSON.stringify(bounds);
    const isStill = now === seen;
    seen = now;
    if (!isStill || now === settled || isPassing(windowState)) return isStill;
    settled = now;
    const wanted = {
      width: Math.max(width, spec.minimum?.width ?? 0),
      height: Math.max(height, spec.minimum?.height ?? 0),
      ...(await placeInSight(normal)),
    };
    const isUsable = wanted.width === width && wanted.height === height && wanted.left === undefined;
    if (windowState === "normal" && !isUsable) {
      await change(wanted);
      return false;
    }
    onBoundsSettled(normal, windowState === "maximized");
    return true;
  };

  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;
  const follow = () => {
    if (isClosed) return;
    timer ??= setTimeout(async () => {
      timer = undefined;
      if (!(await hasSettled().catch(() => isClosed))) follow();
    }, LOOK_EVERY_MS);
  };
  follow();

  if (spec.maximised) await change({ windowState: "maximized" });
  return {
    minimise: () => void show(() => "minimized"),
    toggleMaximised: () => void show((now) => (now === "maximized" ? "normal" : "maximized")),
    raise: () =>
      void show((now) => (now === "minimized" ? "normal" : now))
        .then(() => page.send("Page.bringToFront"))
        .catch(windowGone),
    isMaximised: async () => (await look()).windowState === "maximized",
    normalBounds: () => normal,
    workAreas,
    follow,
    lookAgain: () =>
      lookAgain().then(({ windowState }) => {
        if (!isPassing(windowState)) onBoundsSettled(normal, windowState === "maximized");
      }, windowGone),
    stopFollowing() {
      isClosed = true;
      clearTimeout(timer);
    },
  };
}

const fills = (window: WindowBounds, screen: ScreenInfo) =>
  (["left", "top", "width", "height"] as const).every((side) => window[side] === screen[side]);

/** Nobody wants the window back like this at the next start. */
const isPassing = (state: WindowState) => state === "minimized" || state === "fullscreen";

const placed = ({ left, top, width, height }: WindowBounds): Rect => ({ x: left, y: top, width, height });

/** The window's `closed` event tells it. */
const windowGone = () => undefined;
