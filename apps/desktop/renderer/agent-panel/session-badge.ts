export type SessionBadge = "awaiting_confirm" | "awaiting_review" | "running" | "idle";

/** What the store knows by session and the badge depends on. */
export interface SessionBadgeState {
  pendingToolConfirmBySession: Readonly<Record<string, unknown>>;
  pendingPatchBySession: Readonly<Record<string, unknown>>;
  pendingDiffsBySession: Readonly<Record<string, readonly unknown[]>>;
  pausedReviewBySession: Readonly<Record<string, unknown>>;
  agentRunStates: Readonly<Record<string, { phase: string }>>;
}

/** What waits for the author comes before what is at work. */
export function deriveSessionBadge(state: SessionBadgeState, sessionId: string): SessionBadge {
  if (state.pendingToolConfirmBySession[sessionId]) return "awaiting_confirm";
  const awaitsReview =
    state.pendingPatchBySession[sessionId] ||
    state.pendingDiffsBySession[sessionId]?.length ||
    state.pausedReviewBySession[sessionId];
  if (awaitsReview) return "awaiting_review";
  return state.agentRunStates[sessionId]?.phase === "running" ? "running" : "idle";
}
