import { z } from "zod";

/**
 * What an agent may change: nothing, proposals for the author's review, or everything. A session without a mode counts
 * as "suggest".
 */
export const permissionModeSchema = z.enum(["readonly", "suggest", "auto"]);
export type PermissionMode = z.infer<typeof permissionModeSchema>;
export const PERMISSION_MODE_DEFAULT: PermissionMode = "suggest";

/** A tool call that waits for the author's yes or no. */
export interface PendingConfirmation {
  sessionId: string;
  callId: string;
  /** The tool's id. */
  name: string;
  input: unknown;
  createdAt: number;
}

export interface ResolvedConfirmation {
  callId: string;
  approved: boolean;
}
