import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface AuthorProfileToolsNeeds {}

/** The tool that learns about the author. */
export function createAuthorProfileTools(_needs: AuthorProfileToolsNeeds): ToolHandlers {
  return new Map();
}
