import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface StorySyncToolsNeeds {}

/** The tool that carries a chapter's changes into the plan. */
export function createStorySyncTools(_needs: StorySyncToolsNeeds): ToolHandlers {
  return new Map();
}
