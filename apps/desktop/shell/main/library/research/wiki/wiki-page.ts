import { isFilledText, recordOf } from "@tessary/shared-contracts";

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

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export function parseRestPage(json: unknown): WikiPage | undefined {
  const { title, source, license } = recordOf(json) ?? {};
  if (typeof source !== "string" || !source) return undefined;
  const terms = { title: textOf(recordOf(license)?.title), url: textOf(recordOf(license)?.url) };
  return { title: textOf(title), wikitext: source, ...((terms.title || terms.url) && { license: terms }) };
}

export function extractParseWikitext(json: unknown): WikiPage | undefined {
  const { title, wikitext } = recordOf(recordOf(json)?.parse) ?? {};
  const text = recordOf(wikitext)?.["*"];
  return isFilledText(text) ? { title: textOf(title), wikitext: text } : undefined;
}
