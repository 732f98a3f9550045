import type { Platform } from "@tessary/desktop-host";
import { loadWindowState, windowStateFile } from "./window-state";

const DEFAULT_SIZE = { width: 1440, height: 960 };
/** What the author sees until the page has come: the pages' own background. */
const PAPER = "light-dark(#fbfaf7, #1b1c1e)";

/** The main window where the author left it, before there is a page in it. */
export async function emptyMainWindow({ app, windows }: Platform, scale: number, hidden: boolean) {
  const saved = await loadWindowState(windowStateFile(app.facts.userDataDir), windows);
  const { isMaximized: maximised, ...bounds } = saved ?? { ...DEFAULT_SIZE, isMaximized: false };
  return { title: app.facts.name, background: PAPER, bounds, maximised, scale, hidden };
}
