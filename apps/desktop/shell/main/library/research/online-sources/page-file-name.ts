import { cutText, sanitizeDiskName } from "@tessary/shared-contracts";
import { hashOf } from "../../../ground/content-hash";
import { urlTitleSegment } from "../web-pages/page-facts";

/** Digits of the address's hash in a file name, tried in turn until the name is free. */
export const ONLINE_STEM_HASH_WIDTHS = [8, 12, 16] as const;
/** Below the materials of a lane. */
export const ONLINE_SOURCE_DIR = "online";

const SEGMENT_MAX_CHARS = 64;

/** One page has one stem, however its address is written. */
export function onlineStemForUrl(url: string, hashWidth: number = ONLINE_STEM_HASH_WIDTHS[0]): string {
  const address = normalizeUrlForStem(url);
  const segment = sanitizeDiskName(urlTitleSegment(address) ?? "") || "page";
  return `${cutText(segment, SEGMENT_MAX_CHARS, "")}-${hashOf(address).slice(0, hashWidth)}`;
}

export const onlineFileNameFor = (url: string, hashWidth?: number): string => `${onlineStemForUrl(url, hashWidth)}.md`;

function normalizeUrlForStem(address: string): string {
  if (!URL.canParse(address)) return address;
  const { protocol, host, pathname, search, hash } = new URL(address);
  return `${protocol === "http:" ? "https:" : protocol}//${host}${pathname.replace(/\/+$/, "")}${search}${hash}`;
}
