import type { EmptyWindow } from "../platform";

export const DEFAULT_SIZE = { width: 1440, height: 960 };

/** How the browser is told to open one plain window that looks like an application's own. */
export function windowFlags({ title, background, bounds }: EmptyWindow, headless: boolean): string[] {
  const { width, height, x, y } = { ...DEFAULT_SIZE, ...bounds };
  // The browser loads its first page before it listens to us, so that one must need nothing from us.
  const splash = `<!doctype html><title>${title}</title><style>:root{color-scheme:light dark}body{background:${background}}</style>`;
  // Until the title is read, the title bar shows the address up to its first question mark.
  const address = `data:text/html;${title}?,${encodeURIComponent(splash)}`;
  return [
    ...(headless ? ["--headless=new"] : []),
    `--app=${address}`,
    `--window-size=${width},${height}`,
    ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
    `--class=${title}`,
    "--hide-crash-restore-bubble",
    "--disable-pinch",
    // The author's work goes on while another window covers this one.
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    // The page's local storage reaches the disk within a second. Otherwise a crash loses up to a minute of it.
    "--enable-aggressive-domstorage-flushing",
  ];
}
