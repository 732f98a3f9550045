import type { PendingConfirmation, ResolvedConfirmation } from "@tessary/shared-contracts";

/** "diff" tools hand a patch to the author, the others do their work at once. */
export type ToolClass = "read" | "diff" | "write" | "dangerous";

export type PermissionDecision =
  | { action: "allow"; class: string }
  | { action: "deny"; class: string; reason: string }
  | { action: "ask"; class: string; pending: PendingConfirmation };

/**
 * Decides which tool calls need the author's yes, and keeps the question. At most one per session is open. Which tools an
 * agent gets at all is another matter, settled by `tools/tool-policy`.
 */
export interface PermissionService {
  evaluate(call: { sessionId: string; toolName: string; input: unknown }): PermissionDecision;
  getPending(sessionId: string): PendingConfirmation | undefined;
  /** Throws when the session has no open question with this call id. */
  resolvePending(sessionId: string, callId: string, approved: boolean): ResolvedConfirmation;
}
