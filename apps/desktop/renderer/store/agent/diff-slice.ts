/*
 * Keeps, by session id, the diffs, tool confirmation and passage resolution that still wait, and
 * drops one session's entries from the three maps together.
 */
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";

export interface AgentDiffSlice {
  pendingDiffsBySession: Record<string, readonly unknown[]>;
  pendingToolConfirmBySession: Record<string, unknown>;
  pendingPassageResolveBySession: Record<string, unknown>;
  /** The conversation was stopped or deleted: nothing of it waits for the author any more. */
  clearSessionPending(sessionId: string): void;
}

export const createAgentDiffSlice: CreateSlice<AgentDiffSlice> = (set) => ({
  pendingDiffsBySession: {},
  pendingToolConfirmBySession: {},
  pendingPassageResolveBySession: {},
  // All three maps change in a single set call, so no reader sees a session whose diffs are gone
  // while its confirmation still waits.
  clearSessionPending: (sessionId) =>
    set((state) => ({
      pendingDiffsBySession: withoutKey(state.pendingDiffsBySession, sessionId),
      pendingToolConfirmBySession: withoutKey(state.pendingToolConfirmBySession, sessionId),
      pendingPassageResolveBySession: withoutKey(state.pendingPassageResolveBySession, sessionId),
    })),
});
