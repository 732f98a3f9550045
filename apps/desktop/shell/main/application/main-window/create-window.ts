/*
 * Opens the main window and wires up everything that depends on it. The preferences are read first
 * because the scale goes into the window's opening spec, and the listeners are attached once the
 * window exists. Saving of bounds, the closing handshake, logging, the smoke run and the delayed
 * update check then run from window events.
 */
import type { Platform, WindowSpec } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { Updates } from "../updates/updates";
import { installCloseHandshake } from "./close-handshake";
import { emptyMainWindow } from "./empty-main-window";
import { endSmokeRun } from "./smoke-run";
import { trackWindowState, windowStateFile } from "./window-state";

const MINIMUM_SIZE = { width: 1100, height: 720 };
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

export async function createWindow(needs: MainWindowNeeds): Promise<void> {
  const { platform, channels, log, updates, smokeMode, pages, bridge } = needs;
  const { interfaceScale, autoCheckUpdates } = needs.preferences();
  const empty = await emptyMainWindow(platform, interfaceScale, smokeMode);
  const window = await platform.windows.open({ ...empty, minimum: MINIMUM_SIZE, pages, bridge });
  // Opening may yield no window; nothing is tracked and no update check is scheduled then.
  if (!window) return;

  trackWindowState(window, empty.maximised, windowStateFile(platform.app.facts.userDataDir), log);
  installCloseHandshake(window, platform.app, channels);
  window.on("navigationRefused", (url) => log.warn({ url }, "blocked renderer navigation"));
  window.on("pageCrashed", () => log.error("the page crashed and was loaded anew"));
  if (smokeMode) window.on("firstFrame", () => endSmokeRun(platform.app));
  if (autoCheckUpdates) {
    // A window can load its page more than once. Unsubscribing on the first load keeps a reload
    // from scheduling another check.
    const stopWaiting = window.on("loaded", () => {
      stopWaiting();
      // The function is handed over bare, so it has to work without being called on updates.
      setTimeout(updates.checkForUpdateOnStartup, UPDATE_CHECK_DELAY_MS);
    });
  }
}
