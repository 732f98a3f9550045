/*
 * Opens the main window where it was last left and connects it to the rest of the program.
 * Preferences and the saved state are read first, because size, scale and maximising are handed
 * over on opening. Once the window exists, its state is tracked, the close handshake is installed
 * and its events are logged. A smoke run keeps the window hidden and ends at the first frame.
 */
import type { AppWindow, Platform, WindowSpec } from "@tessary/desktop-host";
import type { DesktopChannels } from "../channels/desktop-channels";
import type { Logger } from "../logging/process-logger";
import type { Updates } from "../updates/updates";
import { loadWindowState, trackWindowState, windowStateFile } from "../window/window-state";
import { installCloseHandshake } from "./close-handshake";
import { endSmokeRun } from "./smoke-run";

const DEFAULT_SIZE = { width: 1440, height: 960 };
const MINIMUM_SIZE = { width: 1100, height: 720 };
/** What the author sees until the page has come: the pages' own background. */
const PAPER = "light-dark(#fbfaf7, #1b1c1e)";
/**
 * Counted from the loaded page, not from the start of the program.
 */
const UPDATE_CHECK_DELAY_MS = 5000;

/** What the author's preferences say about the window. */
export interface WindowPreferences {
  interfaceScale: number;
  autoCheckUpdates: boolean;
}

export interface MainWindowNeeds {
  platform: Platform;
  channels: DesktopChannels;
  log: Logger;
  updates: Updates;
  smokeMode: boolean;
  pages: WindowSpec["pages"];
  /** Source of the script that gives every page its desktop API. */
  bridge: string;
  preferences: () => WindowPreferences;
}

export async function createWindow(needs: MainWindowNeeds): Promise<AppWindow> {
  const { platform, channels, log, updates, smokeMode, pages, bridge } = needs;
  const { interfaceScale, autoCheckUpdates } = needs.preferences();
  const stateFile = windowStateFile(platform.app.facts.userDataDir);
  const saved = await loadWindowState(stateFile, platform.windows);
  // Without a saved state the bounds hold a size and no position. `isMaximized` is split off
  // because it is passed on by itself.
  const { isMaximized, ...bounds } = saved ?? { ...DEFAULT_SIZE, isMaximized: false };

  const window = await platform.windows.open({
    pages,
    bridge,
    bounds,
    minimum: MINIMUM_SIZE,
    maximised: isMaximized,
    hidden: smokeMode,
    title: platform.app.facts.name,
    background: PAPER,
    scale: interfaceScale,
  });

  trackWindowState(window, isMaximized, stateFile, log);
  installCloseHandshake(window, channels);
  window.on("navigationRefused", (url) => log.warn({ url }, "blocked renderer navigation"));
  window.on("pageCrashed", () => log.error("the page crashed and was loaded anew"));
  if (smokeMode) window.on("firstFrame", () => endSmokeRun(platform.app));
  if (autoCheckUpdates) {
    // The listener removes itself first, so a page loaded again, after a crash for instance, does
    // not set off another check.
    const stopWaiting = window.on("loaded", () => {
      stopWaiting();
      // Passed without its object, so the function must not depend on `this`.
      setTimeout(updates.checkForUpdateOnStartup, UPDATE_CHECK_DELAY_MS);
    });
  }
  return window;
}
