import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";

// biome-ignore lint/suspicious/noEmptyInterface: filled with the first tool
export interface LedgerToolsNeeds {}

/** The tools on promises, arcs and feedback. */
export function createLedgerTools(_needs: LedgerToolsNeeds): ToolHandlers {
  return new Map();
}
