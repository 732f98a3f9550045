import type { WindowSpec } from "../platform";

/** Pages of the packaged application. The name is reserved and never resolves, so nothing else can answer for it. */
export const APP_ORIGIN = "https://app.brimel.invalid";

export interface OwnPages {
  address: string;
  development: boolean;
}

export function ownPages(pages: WindowSpec["pages"]): OwnPages {
  if (pages.kind === "bundle") return { address: `${APP_ORIGIN}/index.html`, development: false };
  const own = { address: pages.address, development: true };
  if (!isOwnPage(own.address, own)) throw new Error(`Not a development server on this machine: ${own.address}`);
  return own;
}

/**
 * Whether the window may show the address. Whoever is shown gets the desktop API, and with it files and models.
 * Pages get this function's source, so it uses nothing from outside.
 */
export function isOwnPage(address: string, own: OwnPages): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  if (own.development) return url.protocol === "http:" && ["localhost", "127.0.0.1"].includes(url.hostname);
  const page = new URL(own.address);
  return url.origin === page.origin && url.pathname === page.pathname;
}
