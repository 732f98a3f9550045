import type { ToolDefinition } from "../contracts/tool";

/** Mentions, promises, arcs and the release of information. */
export const ledgerTools: readonly ToolDefinition[] = [];
