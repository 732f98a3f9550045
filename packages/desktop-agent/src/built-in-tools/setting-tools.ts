import type { ToolDefinition } from "../contracts/tool";

/** Setting cards, setting documents and what follows from a chapter for them. */
export const settingTools: readonly ToolDefinition[] = [];
