import type { ToolDefinition } from "../contracts/tool";

/** The curves of growth, pacing and emotion. */
export const curveTools: readonly ToolDefinition[] = [];
