import type { ToolDefinition } from "../contracts/tool";

/** Finding what the work holds. */
export const storySearchTools: readonly ToolDefinition[] = [];
