/*
 * Reads a wiki page out of two JSON shapes, the REST page and the parse reply, and gives undefined
 * where the wikitext is lacking or empty, so that the caller can try another site.
 */
import { isFilledText, recordOf, textIn } from "@tessary/shared-contracts";

export interface WikiLicense {
  title: string;
  url: string;
}

export interface WikiPage {
  /** Possibly empty. */
  title: string;
  wikitext: string;
  license?: WikiLicense;
}

export function parseRestPage(json: unknown): WikiPage | undefined {
  const { title, source, license } = recordOf(json) ?? {};
  if (typeof source !== "string" || !source) return undefined;
  const terms = { title: textIn(recordOf(license)?.title), url: textIn(recordOf(license)?.url) };
  // Either a title or an address is enough for a licence.
  return { title: textIn(title), wikitext: source, ...((terms.title || terms.url) && { license: terms }) };
}

export function extractParseWikitext(json: unknown): WikiPage | undefined {
  const { title, wikitext } = recordOf(recordOf(json)?.parse) ?? {};
  const text = recordOf(wikitext)?.["*"];
  return isFilledText(text) ? { title: textIn(title), wikitext: text } : undefined;
}
