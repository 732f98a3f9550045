import type { ToolDefinition } from "../contracts/tool";

/** Loading a skill and its resources. */
export const skillTools: readonly ToolDefinition[] = [];
