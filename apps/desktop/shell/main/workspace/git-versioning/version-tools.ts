import type { ToolHandlers } from "../tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface VersionToolsNeeds {}

/** The tools on the project's versions. */
export function createVersionTools(_needs: VersionToolsNeeds): ToolHandlers {
  return new Map();
}
