import type { ToolDefinition } from "../contracts/tool";

/** Knowledge of the craft. */
export const craftTools: readonly ToolDefinition[] = [];
