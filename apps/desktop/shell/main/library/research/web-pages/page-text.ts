/*
 * Turns HTML into Markdown as a job for a text thread, which gets ten seconds for it. The job
 * yields a single answer, and running out of a limit becomes a message about the page.
 */
import { type TextJob, TextLimitError } from "../../../ground/text-thread/text-job";
import type { TextThreads } from "../../../ground/text-thread/text-threads";

const CONVERSION_LIMIT_MS = 10_000;

const HTML_REMOVED_TAGS = new Set(["SCRIPT", "STYLE", "NAV", "NOSCRIPT", "IFRAME", "SVG", "TEMPLATE"]);

/** A long page takes seconds, and a hostile one as long as it likes. */
export const pageTextJob: TextJob<string, string> = {
  name: "page to Markdown",
  async *answers(html) {
    const { default: TurndownService } = await import("turndown");
    const converter = new TurndownService({
      headingStyle: "atx",
      codeBlockStyle: "fenced",
      bulletListMarker: "-",
      emDelimiter: "*",
      strongDelimiter: "**",
    });
    // Elements within an SVG keep their lower-case names in the DOM where HTML ones are
    // upper-case, so names are raised before the lookup.
    converter.remove(({ nodeName }) => HTML_REMOVED_TAGS.has(nodeName.toUpperCase()));
    yield converter.turndown(html).trim();
  },
};

export type HtmlToMarkdown = (html: string) => Promise<string>;

export const createHtmlToMarkdown =
  (textThreads: Pick<TextThreads, "run">): HtmlToMarkdown =>
  (html) =>
    textThreads.run(pageTextJob, html, CONVERSION_LIMIT_MS).catch((error: unknown) => {
      // Other errors pass through unchanged.
      throw error instanceof TextLimitError ? new Error("页面内容过于庞杂，无法转换") : error;
    });
