import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface MemoryToolsNeeds {}

/** The tools on the project's notes. */
export function createMemoryTools(_needs: MemoryToolsNeeds): ToolHandlers {
  return new Map();
}
