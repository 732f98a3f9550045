/*
 * Ties the name of each research tool to its handler and gives the handler the services it works
 * with. No tool runs here: the handlers are made once and do their work when a call comes in.
 */
import type { Logger } from "../../ground/logging/process-logger";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createParseDocumentHandler } from "../document-reading/parse-document-tool";
import { createAnalyzeImageHandler } from "../picture-reading/analyze-image-tool";
import type { PictureReading } from "../picture-reading/picture-reading";
import { createRenderPageHandler } from "./page-capture/render-page-tool";
import type { Research } from "./research";
import { createWebFetchHandler } from "./web-pages/web-fetch-tool";
import { createWebSearchHandler } from "./web-search/web-search-tool";
import { createWikiReadHandler } from "./wiki/wiki-read-tool";
import { createWikiSearchHandler } from "./wiki/wiki-search-tool";

/**
 * The sum of what the handlers below need from research. A handler that comes to need another
 * member fails to compile until the member is listed here.
 */
export interface ResearchToolsNeeds {
  research: Pick<
    Research,
    | "runWebSearchCore"
    | "parseDocumentToMarkdown"
    | "netFetch"
    | "netFetchPage"
    | "htmlToMarkdown"
    | "researchFetchAllowlist"
    | "captureRenderedPage"
    | "wikiSites"
    | "askWiki"
  >;
  pictureReading: Pick<PictureReading, "runVisionAnalysis">;
  log: Logger;
}

/** The tools that look things up outside the work. */
export function createResearchTools({ research, pictureReading, log }: ResearchToolsNeeds): ToolHandlers {
  // The members are passed on bare or copied by a spread, away from the object they came from, so
  // they must not rely on "this" being research. For analyze_image, pictureReading is spread last
  // and would win over a member of the same name.
  return new Map([
    ["web_search", createWebSearchHandler(research.runWebSearchCore, log)],
    ["web_fetch", createWebFetchHandler({ ...research, log })],
    ["render_page", createRenderPageHandler({ ...research, log })],
    ["wiki_search", createWikiSearchHandler(research)],
    ["wiki_read", createWikiReadHandler({ ...research, log })],
    ["parse_document", createParseDocumentHandler(research.parseDocumentToMarkdown)],
    ["analyze_image", createAnalyzeImageHandler({ ...research, ...pictureReading, log })],
  ]);
}
