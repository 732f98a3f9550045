import type { ToolDefinition } from "../contracts/tool";

/** Sending out planners, the researcher and the style analyst. */
export const planningTools: readonly ToolDefinition[] = [];
