import type { ToolDefinition } from "../contracts/tool";

/** The project's versions. */
export const versionTools: readonly ToolDefinition[] = [];
