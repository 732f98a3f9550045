import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface FieldUpdateToolsNeeds {}

/** The tools that change a field of the plan. */
export function createFieldUpdateTools(_needs: FieldUpdateToolsNeeds): ToolHandlers {
  return new Map();
}
