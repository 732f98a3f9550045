import type { ToolDefinition } from "../contracts/tool";

/** Making and changing pictures. */
export const imageTools: readonly ToolDefinition[] = [];
