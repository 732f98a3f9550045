import type { Logger } from "../../ground/logging/process-logger";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createParseDocumentHandler } from "../document-reading/parse-document-tool";
import { createAnalyzeImageHandler } from "../picture-reading/analyze-image-tool";
import type { PictureReading } from "../picture-reading/picture-reading";
import type { Research } from "./research";
import { createWebSearchHandler } from "./web-search/web-search-tool";

export interface ResearchToolsNeeds {
  research: Pick<Research, "runWebSearchCore" | "parseDocumentToMarkdown" | "netFetch" | "researchFetchAllowlist">;
  pictureReading: Pick<PictureReading, "runVisionAnalysis">;
  log: Logger;
}

/** The tools that look things up outside the work. */
export function createResearchTools({ research, pictureReading, log }: ResearchToolsNeeds): ToolHandlers {
  return new Map([
    ["web_search", createWebSearchHandler(research.runWebSearchCore, log)],
    ["parse_document", createParseDocumentHandler(research.parseDocumentToMarkdown)],
    ["analyze_image", createAnalyzeImageHandler({ ...research, ...pictureReading, log })],
  ]);
}
