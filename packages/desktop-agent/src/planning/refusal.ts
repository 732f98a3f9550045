import type { ToolResult } from "../contracts/tool";

/** Tells the leader how to go on without. The call itself has not failed. */
export function refusal(title: string, reason: string, output: string): ToolResult {
  return { title, output, metadata: { ok: false, reason } };
}
