import type { Logger } from "../../ground/logging/process-logger";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { Research } from "./research";
import { createWebSearchHandler } from "./web-search/web-search-tool";

export interface ResearchToolsNeeds {
  research: Pick<Research, "runWebSearchCore">;
  log: Logger;
}

/** The tools that look things up outside the work. */
export function createResearchTools({ research, log }: ResearchToolsNeeds): ToolHandlers {
  return new Map([["web_search", createWebSearchHandler(research.runWebSearchCore, log)]]);
}
