import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface SettingToolsNeeds {}

/** The tools on setting documents. */
export function createSettingTools(_needs: SettingToolsNeeds): ToolHandlers {
  return new Map();
}
