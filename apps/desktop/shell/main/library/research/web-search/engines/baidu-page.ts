/*
 * Picks the unpaid results out of a parsed Baidu page and tells whether the page is a security
 * check instead. Both answers are given side by side: hits are collected even from a blocked page,
 * and the caller decides which counts.
 */
import type { CheerioAPI } from "cheerio/slim";
import type { FoundPage, ResultPage } from "./engine";
import { collapseWs } from "./page-text";

const RESULTS = "#content_left div.result.c-container, #content_left div.c-container.new-pmd";
const PAID = "[data-tuiguang], [data-click*='tuiguang']";
const PAID_INSIDE = `${PAID}, .ec-tuiguang, .c-icon-bear-p`;
/**
 * Tried in this order. The last two match part of a class name, as in "content-right_8Zs40", where
 * the ending may vary.
 */
const SNIPPETS = ["div.c-abstract", "[class*='content-right_']", "[class*='summary-gap_']"];

export function readBaiduPage($: CheerioAPI, html: string): ResultPage {
  const isBlocked = $("div.passMod_dialog-wrapper, button.timeout-button").length > 0 || html.includes("百度安全验证");
  const hits = $(RESULTS)
    .toArray()
    .flatMap((element): FoundPage[] => {
      const block = $(element);
      // The mark of an advertisement may sit on the block itself or on something within it, so
      // both are looked at.
      if (block.is(PAID) || block.find(PAID_INSIDE).length > 0) return [];
      const heading = block.find("h3 a").first();
      const link = heading.length > 0 ? heading : block.find("a[href]").first();
      const title = collapseWs(link.text());
      const url = link.attr("href");
      if (!title || !url) return [];
      const snippet = SNIPPETS.map((place) => block.find(place).first()).find((found) => found.length > 0);
      return [{ title, url, snippet: collapseWs(snippet?.text()) }];
    });
  return { hits, isBlocked };
}
