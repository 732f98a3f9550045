import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface OverviewToolsNeeds {}

/** The tools on the work as a whole. */
export function createOverviewTools(_needs: OverviewToolsNeeds): ToolHandlers {
  return new Map();
}
