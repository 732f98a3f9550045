import { mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { type AppWindow, isInSight, type Rect, type Windows } from "@tessary/desktop-host";
import type { Logger } from "../../ground/logging/process-logger";

/** Bounds are the normal ones, also while the window is maximised. */
export interface WindowState extends Rect {
  isMaximized: boolean;
}

const SMALLEST_SIDE = 200;

export function windowStateFile(userDataDir: string): string {
  return join(userDataDir, "window-state.json");
}

/** Where the author left the window; null when that is unknown or on a display that is gone. */
export async function loadWindowState(stateFile: string, windows: Windows): Promise<WindowState | null> {
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(stateFile, "utf8"));
  } catch {
    // The first start, or a file that something else damaged: the window opens at its default place.
    return null;
  }
  const workAreas = await windows.workAreas();
  return validateWindowState(stored, workAreas.length > 0 ? workAreas : undefined);
}

/** While the displays are not known yet, the window opens where it was and comes back into sight by itself. */
export function validateWindowState(raw: unknown, workAreas: readonly Rect[] | undefined): WindowState | null {
  if (typeof raw !== "object" || raw === null) return null;
  const { x, y, width, height, isMaximized } = raw as Record<string, unknown>;
  if (!isNumber(x) || !isNumber(y) || !isNumber(width) || !isNumber(height)) return null;
  if (width < SMALLEST_SIDE || height < SMALLEST_SIDE) return null;
  const bounds = { x, y, width, height };
  if (workAreas && !isInSight(bounds, workAreas)) return null;
  return { ...bounds, isMaximized: isMaximized === true };
}

/** Writes the state down whenever the window has come to rest, and when it is about to close. */
export function trackWindowState(window: AppWindow, maximisedAtFirst: boolean, stateFile: string, log: Logger): void {
  let isMaximized = maximisedAtFirst;
  const save = () => {
    try {
      const state: WindowState = { ...window.normalBounds(), isMaximized };
      mkdirSync(dirname(stateFile), { recursive: true });
      atomicWriteFileSync(stateFile, JSON.stringify(state));
    } catch (error) {
      log.warn({ err: error }, "window state not saved");
    }
  };

  window.on("boundsSettled", (_normal, maximised) => {
    isMaximized = maximised;
    save();
  });
  window.on("closeAsked", save);
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
