import type { AgentSession } from "@tessary/shared-contracts";
import { getSession } from "./session-store";

/** For the operations of the runtime, which work on sessions in memory. */
export function requireCachedSession(sessionId: string): AgentSession {
  const session = getSession(sessionId);
  if (!session) throw new Error("session not found");
  return session;
}
