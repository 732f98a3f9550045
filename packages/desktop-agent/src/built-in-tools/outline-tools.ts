import type { ToolDefinition } from "../contracts/tool";

/** The outline, the overview and what the work promises to be. */
export const outlineTools: readonly ToolDefinition[] = [];
