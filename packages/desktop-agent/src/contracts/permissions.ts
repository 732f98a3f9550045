import type { PendingConfirmation, ResolvedConfirmation } from "@tessary/shared-contracts";

/** "diff" tools hand a patch to the author, the others do their work at once. */
export type ToolClass = "read" | "diff" | "write" | "dangerous";

export type PermissionDecision =
  | { action: "allow"; class: string }
  | { action: "deny"; class: string; reason: string }
  | { action: "ask"; class: string; pending: PendingConfirmation };

/** Sorts tool calls into allowed, denied and to be asked. At most one question per session is open. */
export interface PermissionService {
  evaluate(call: { sessionId: string; toolName: string; input: unknown }): PermissionDecision;
  getPending(sessionId: string): PendingConfirmation | undefined;
  /** Throws when the session has no open question with this call id. */
  resolvePending(sessionId: string, callId: string, approved: boolean): ResolvedConfirmation;
}
