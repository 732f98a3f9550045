/*
 * Picks the results out of a parsed Bing page and tells whether the page is a robot check. Entries
 * without a title or an address are skipped, and a missing caption leaves the snippet empty.
 */
import type { CheerioAPI } from "cheerio/slim";
import type { FoundPage, ResultPage } from "./engine";
import { collapseWs } from "./page-text";

const ROBOT_CHECKS = ["verify that you are not a robot", "enter the characters you see"];

export function readBingPage($: CheerioAPI, html: string): ResultPage {
  // Lowered once, because the phrases above are in lower case and the page may write "Enter the
  // characters you see".
  const page = html.toLowerCase();
  const isBlocked =
    $("div.captcha, div.captcha_header").length > 0 || ROBOT_CHECKS.some((question) => page.includes(question));
  const hits = $("#b_results > li.b_algo")
    .toArray()
    .flatMap((element): FoundPage[] => {
      const block = $(element);
      const link = block.find("h2 a").first();
      const title = collapseWs(link.text()) || collapseWs(link.attr("aria-label"));
      const url = link.attr("href");
      if (!title || !url) return [];
      const caption = ["div.b_caption p", "div.b_caption div", "p"].map((place) => block.find(place).first());
      const snippet = caption.find((found) => found.length > 0);
      // Removed from the parsed page before the text is read, or the icon's label would run into
      // the snippet.
      snippet?.find("span.algoSlug_icon").remove();
      return [{ title, url, snippet: collapseWs(snippet?.text()) }];
    });
  return { hits, isBlocked };
}
