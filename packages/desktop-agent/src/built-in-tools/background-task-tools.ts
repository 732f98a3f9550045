import type { ToolDefinition } from "../contracts/tool";

/** Child agents that work while the leader goes on. */
export const backgroundTaskTools: readonly ToolDefinition[] = [];
