import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface ChapterToolsNeeds {}

/** The tools that read and change chapters. */
export function createChapterTools(_needs: ChapterToolsNeeds): ToolHandlers {
  return new Map();
}
