import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface CraftToolsNeeds {}

/** The tools on knowledge of the craft. */
export function createCraftTools(_needs: CraftToolsNeeds): ToolHandlers {
  return new Map();
}
