import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface WorldToolsNeeds {}

/** The tools on what is true in the story, and who knows it. */
export function createWorldTools(_needs: WorldToolsNeeds): ToolHandlers {
  return new Map();
}
