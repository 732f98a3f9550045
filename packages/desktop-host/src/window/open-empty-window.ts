import type { EmptyWindow } from "../platform";
import { formerBrowserEnded } from "./former-browser";
import { prepareProfile } from "./prepare-profile";
import { startWindowBrowser, type WindowBrowser } from "./start-window-browser";
import { windowFlags } from "./window-flags";

export interface BrowserSettings {
  program: string;
  profileDir: string;
  /** Without a screen. */
  headless: boolean;
  extraFlags?: readonly string[];
  locale: string;
  /** Ends the browser at once; what its pages stored last may be lost. */
  signal?: AbortSignal;
}

/** Starts the browser with the one window that our page will come into. */
export async function openEmptyWindow(window: EmptyWindow, settings: BrowserSettings): Promise<WindowBrowser> {
  const { program, profileDir, headless, extraFlags = [], locale, signal } = settings;
  await formerBrowserEnded(profileDir, signal);
  prepareProfile(profileDir, { scale: window.scale, locale });
  return startWindowBrowser({ program, profileDir, flags: [...windowFlags(window, headless), ...extraFlags], signal });
}
