import type { ToolDefinition } from "../contracts/tool";

/** Writing a stretch of chapters without the author. */
export const batchTools: readonly ToolDefinition[] = [];
