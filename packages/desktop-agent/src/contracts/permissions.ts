import type { PendingConfirmation, ResolvedConfirmation } from "@tessary/shared-contracts";

/**
 * What a tool does to the author's work:
 * - "read" leaves it alone, or only has others act, who are bounded themselves.
 * - "ledger" keeps the record of what is true in the story: routine work, but none for an agent that may only read.
 * - "diff" hands the author a patch, unless the call asks with `autoApply` for the change to hold at once.
 * - "write" changes files, chapters, images or ledgers at once, with no review by the author.
 * - "dangerous" does so in a way that is hard to take back.
 */
export type ToolClass = "read" | "ledger" | "diff" | "write" | "dangerous";

export type PermissionDecision =
  | { action: "allow"; class: string }
  | { action: "deny"; class: string; reason: string }
  | { action: "ask"; class: string; pending: PendingConfirmation };

/**
 * For the steps of a skill that put a question to the author: keeps the open one, at most one per session. What an agent
 * may call does not depend on it, but on the class of each tool (`tools/tool-policy`).
 */
export interface PermissionService {
  evaluate(call: { sessionId: string; toolName: string; input: unknown }): PermissionDecision;
  getPending(sessionId: string): PendingConfirmation | undefined;
  /** Throws when the session has no open question with this call id. */
  resolvePending(sessionId: string, callId: string, approved: boolean): ResolvedConfirmation;
}
