import type { ToolDefinition } from "../contracts/tool";

/** Reading, writing and rewriting chapters. */
export const chapterTools: readonly ToolDefinition[] = [];
