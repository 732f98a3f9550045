import type { ToolDefinition } from "../contracts/tool";

/** Looking things up outside the work. */
export const researchTools: readonly ToolDefinition[] = [];
