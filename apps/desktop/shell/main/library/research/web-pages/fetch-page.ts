/*
 * Fetches a page as decoded text with the facts about its response, and sorts content types into a
 * few kinds. The guard travels with the request, so that redirects come under the same rule as the
 * first address. The body is read under a size cap before it is decoded.
 */
import { readBodyWithCap } from "../../../../research-network/capped-body";
import { assertPublicHttpUrl } from "../../../../research-network/public-address";
import type { NetFetch } from "../../../../research-network/research-fetch";
import { decodePage } from "./decode-page";

/**
 * A body of exactly 2097152 bytes still passes, and one byte more fails.
 */
export const WEB_FETCH_MAX_BYTES = 2 * 1024 * 1024;

export interface FetchedPage {
  status: number;
  /** Whether the status is one of success. */
  ok: boolean;
  finalUrl: string;
  isRedirected: boolean;
  /** As the server declared it; possibly empty. */
  contentType: string;
  body: string;
}

/** Every address on the way must be public or on the list. Fails with a `ResearchNetworkError`. */
export type FetchPage = (url: string, allowlist: readonly string[], signal?: AbortSignal) => Promise<FetchedPage>;

export const createFetchPage =
  (netFetch: NetFetch): FetchPage =>
  async (url, allowlist, signal) => {
    const guard = (address: string) => assertPublicHttpUrl(address, allowlist);
    const response = await netFetch(url, {}, { signal, guard });
    const { status, ok, headers, url: finalUrl } = response;
    const contentType = headers.get("content-type") ?? "";
    const body = decodePage(await readBodyWithCap(response, WEB_FETCH_MAX_BYTES, url), contentType);
    return { status, ok, finalUrl, isRedirected: finalUrl !== new URL(url).href, contentType, body };
  };

export type ContentKind = "html" | "text" | "pdf" | "image" | "other";

/**
 * A response without a content type arrives here as the empty string and counts as text.
 */
const KINDS: ReadonlyMap<string, ContentKind> = new Map([
  ["text/html", "html"],
  ["application/xhtml+xml", "html"],
  ["", "text"],
  ["text/plain", "text"],
  ["text/markdown", "text"],
  ["application/json", "text"],
  ["text/json", "text"],
  ["application/xml", "text"],
  ["text/xml", "text"],
  ["application/pdf", "pdf"],
]);

export function classifyContentType(contentType: string): ContentKind {
  // "Text/HTML; charset=gbk" is looked up as "text/html".
  const [declared = ""] = contentType.split(";");
  const mediaType = declared.trim().toLowerCase();
  // Images need no entries of their own: "image/png" is found by its prefix, while "audio/mpeg"
  // ends as "other".
  return KINDS.get(mediaType) ?? (mediaType.startsWith("image/") ? "image" : "other");
}
