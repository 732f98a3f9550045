import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface SummaryToolsNeeds {}

/** The tools on summaries of chapters. */
export function createSummaryTools(_needs: SummaryToolsNeeds): ToolHandlers {
  return new Map();
}
