import type { ToolDefinition } from "../contracts/tool";

/** What is true in the story, and who knows it. */
export const worldStateTools: readonly ToolDefinition[] = [];
