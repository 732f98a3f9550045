import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface StorySearchToolsNeeds {}

/** The tools that find what the work holds. */
export function createStorySearchTools(_needs: StorySearchToolsNeeds): ToolHandlers {
  return new Map();
}
