import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface ImageToolsNeeds {}

/** The tools that make and change pictures. */
export function createImageTools(_needs: ImageToolsNeeds): ToolHandlers {
  return new Map();
}
