import type { ToolDefinition } from "../contracts/tool";

/** Writing a chapter from its brief to the manuscript. */
export const chapterWritingTools: readonly ToolDefinition[] = [];
