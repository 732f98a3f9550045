import type { AgentSession, SessionMessage } from "@tessary/shared-contracts";
import type { NewSessionOptions } from "../sessions/session-record";
import { createSession, getSession, persistSession } from "../sessions/session-store";

/** Names the missing session: here parents, children and forks meet. */
export function requireSession(sessionId: string): AgentSession {
  const session = getSession(sessionId);
  if (!session) throw new Error(`session "${sessionId}" not found`);
  return session;
}

/** The parent's own agent works in it when no other is named. */
export function createChildSession({ parentId, agentName }: { parentId: string; agentName?: string }): AgentSession {
  const parent = requireSession(parentId);
  return createDescendant(parent, { agentName: agentName ?? parent.agentName, sessionRole: "child" });
}

/** Goes on from a message in a session of its own; the source stays as it is. */
export function forkSession(from: { sourceSessionId: string; branchFromMessageId: string }): AgentSession {
  const { sourceSessionId, branchFromMessageId } = from;
  const source = requireSession(sourceSessionId);
  const branch = source.messages.findIndex(({ id }) => id === branchFromMessageId);
  if (branch < 0) throw new Error(`branch message "${branchFromMessageId}" not found`);
  return createDescendant(source, {
    agentName: source.agentName,
    messages: source.messages.slice(0, branch + 1).map(cloneMessage),
    branchFromMessageId,
    sessionRole: "fork",
  });
}

export function attachChild(parent: AgentSession, childId: string): void {
  if (parent.children.includes(childId)) return;
  parent.children.push(childId);
  parent.updatedAt = Date.now();
  persistSession(parent);
}

/** Through JSON, so that the copy is what its file will hold. */
export function cloneMessage(message: SessionMessage): SessionMessage {
  return JSON.parse(JSON.stringify(message));
}

function createDescendant(parent: AgentSession, own: Omit<NewSessionOptions, "projectPath">): AgentSession {
  const { id: parentId, projectPath, permissionMode } = parent;
  const session = createSession({ projectPath, permissionMode, parentId, ...own });
  attachChild(parent, session.id);
  return session;
}
