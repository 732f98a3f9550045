import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface ResearchToolsNeeds {}

/** The tools that look things up outside the work. */
export function createResearchTools(_needs: ResearchToolsNeeds): ToolHandlers {
  return new Map();
}
