/*
 * Picks the unpaid results out of a parsed DuckDuckGo page and replaces the engine's redirect
 * links with the addresses they carry.
 */
import type { CheerioAPI } from "cheerio/slim";
import type { FoundPage, ResultPage } from "./engine";
import { collapseWs } from "./page-text";

export function readDuckDuckGoPage($: CheerioAPI, html: string): ResultPage {
  const hits = $("div[class*='result__body']")
    .toArray()
    .flatMap((element): FoundPage[] => {
      const block = $(element);
      const link = block.find("h2 a").first();
      const href = link.attr("href");
      const title = collapseWs(link.text());
      const isPaid = href?.includes("duckduckgo.com/y.js");
      if (!href || !title || isPaid) return [];
      return [
        { title, url: unwrapDdgRedirect(href), snippet: collapseWs(block.find("a.result__snippet").first().text()) },
      ];
    });
  // The word alone proves nothing, since a genuine result may contain it; it counts only when no
  // hits were read.
  return { hits, isBlocked: hits.length === 0 && html.toLowerCase().includes("anomaly") };
}

/** Results lead through the engine's own address, which names the page in "uddg". */
function unwrapDdgRedirect(href: string): string {
  // The value ends at the next "&": "uddg=a%2Fb&rut=1" gives "a%2Fb", decoded to "a/b". An escape
  // that breaks off within a character, such as "%E7%81", makes the decoding throw, and the link
  // is kept as it stands.
  const wrapped = /[?&]uddg=([^&]*)/.exec(href)?.[1];
  if (!wrapped) return href;
  try {
    return decodeURIComponent(wrapped);
  } catch {
    return href;
  }
}
