import type { ToolDefinition } from "../contracts/tool";

/** The author's brief, preferences and profile. */
export const briefTools: readonly ToolDefinition[] = [];
