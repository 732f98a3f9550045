import type { ToolDefinition } from "../contracts/tool";

/** The graph of scenes. */
export const sceneGraphTools: readonly ToolDefinition[] = [];
