import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface MentionToolsNeeds {}

/** The tools on who appears where. */
export function createMentionTools(_needs: MentionToolsNeeds): ToolHandlers {
  return new Map();
}
