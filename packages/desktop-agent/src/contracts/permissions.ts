import { z } from "zod";

/**
 * What an agent may change: nothing, proposals for the author's review, or everything. A session without a mode counts
 * as "suggest".
 */
export const permissionModeSchema = z.enum(["readonly", "suggest", "auto"]);
export type PermissionMode = z.infer<typeof permissionModeSchema>;
export const PERMISSION_MODE_DEFAULT: PermissionMode = "suggest";

/** "diff" tools hand a patch to the author, the others do their work at once. */
export type ToolClass = "read" | "diff" | "write" | "dangerous";

/** A tool call that waits for the author's yes or no. */
export interface PendingConfirmation {
  sessionId: string;
  callId: string;
  /** The tool's id. */
  name: string;
  input: unknown;
  createdAt: number;
}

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

export interface ResolvedConfirmation {
  callId: string;
  approved: boolean;
}
